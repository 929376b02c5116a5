// Opens all windows with real content, and checks that axe-core finds no serious accessibility problem in them.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { seriousFindings } from '../../ui/dev/axe.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

// Each row contains the window's label, the request and its payload, and the selector of an element that appears when
// the window has loaded.
const dialog = (view, content, params) => [
  `dialog-${view}`,
  'app:open-dialog-window',
  { view, ...(params && { params }) },
  content,
];
const about = JSON.stringify([{ uid: 'somebody', name: 'Ana' }]);
const poke = { invokerId: 2, invokerName: 'Ana', message: 'Look: https://example.org' };
const windows = [
  ['profiles', 'app:open-profiles-window', null, '.editor'],
  ['profile-create', 'app:open-profile-create-window', null, 'form'],
  ['connect', 'app:open-connect-window', null, '.check'],
  ['server-list', 'app:open-server-list-window', null, '.failure'],
  ['channel-edit', 'app:open-channel-edit-window', { mode: 'create' }, 'form'],
  ['server-edit', 'app:open-server-edit-window', {}, '.form-page input'],
  ['channel-description', 'app:open-channel-description-window', { channelId: 'ch-1' }, '.markup-preview'],
  ['channel-tree', 'app:open-channel-tree-window', null, '.tree-row.self'],
  ['channel-files', 'app:open-channel-files-window', { channelId: 'ch-1', channelName: 'Lobby' }, '.table-empty'],
  ['icon-viewer', 'app:open-icon-viewer-window', { select: true, iconId: 300 }, '.icon-tile svg'],
  ['updater', 'app:open-updater-window', null, '.failure'],
  ['poke-received', 'app:open-poke-received-window', poke, 'li'],
  ['permission-editor', 'app:open-permission-editor-window', {}, '.permission'],
  ['permission-group-create', 'app:open-permission-group-create-window', { target: 'server' }, 'form'],
  [
    'permission-group-rename',
    'app:open-permission-group-rename-window',
    { target: 'server', groupId: 7, name: 'Moderator' },
    'form',
  ],
  [
    'server-group-assignment',
    'app:open-server-group-assignment-window',
    { clientId: '1', nickname: 'Mira' },
    '.assignment li',
  ],
  dialog('favorites', '.side-item'),
  dialog('spatial-3d', '.speaker'),
  dialog('server-connection-info', '.figures'),
  dialog('client-connection-info', '.hint'),
  ...['ban-list', 'client-db', 'privilege-keys', 'query-manage'].map((view) => dialog(view, '.table-head')),
  dialog('privilege-key-use', 'input'),
  ...['inbox', 'serverLog', 'complaints', 'tempPasswords', 'permissionOverview'].map((mode) =>
    dialog('admin-tool', `[data-mode=${mode}] .table-head`, { mode, people: about }),
  ),
  ...['complaintForm', 'offlineMessageForm'].map((mode) =>
    dialog('admin-tool', `[data-mode=${mode}] textarea`, { mode, people: about }),
  ),
  dialog('client-log', '.log-text'),
  dialog('problem-report', 'details'),
  dialog('feature-request', 'textarea'),
  dialog('invite-friend', 'input', { link: 'tkqserver://harbour.example' }),
  dialog('about', '.about-facts'),
  dialog('changelog', '.change'),
];

async function check(page) {
  for (const scheme of ['dark', 'light']) {
    await page.evaluate((name) => (document.documentElement.dataset.scheme = name), scheme);
    assert.deepEqual(await seriousFindings(page), [], scheme);
  }
}

test('all windows', async (t) => {
  const server = await startServer(t, '--talkers', '1', '--echo', '--music');
  const { nicknames } = (await startServices(t)).services;
  const program = await startProgram(t, { ...english, services: { nicknames } });
  const main = await program.page('main');

  await t.test('the first start', async () => {
    await main.waitForSelector('.welcome');
    await check(main);
  });

  await t.test('a button without a name and a pale text would be found', async () => {
    await main.$eval('.welcome h1', (title) =>
      title.insertAdjacentHTML(
        'afterend',
        '<p id="fault" style="color: var(--kq-faint)">Pale<button></button></p>',
      ),
    );
    const rules = (await seriousFindings(main)).map((finding) => finding.split('\n')[0]);
    await main.$eval('#fault', (fault) => fault.remove());
    assert.deepEqual(rules, ['button-name', 'color-contrast']);
  });

  await t.test('main', async () => {
    await ipc(main, 'bookmarks:save', { label: 'Harbour', address: server.address });
    await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
    await main.waitForSelector('.tree-row.self');
    await ipc(main, 'chat:send-message', {
      channelId: 'ch-1',
      text: '[quote]Where?[/quote]https://example.org',
    });
    await shows(main, '.chat-lines', 'Where?');
    await check(main);
  });

  await t.test('main: a person, the log, a muted microphone', async () => {
    await main.locator(row('Echo')).click();
    await main.locator('#chat-log').click();
    await press(main, 'Mute microphone everywhere');
    await shows(main, '.voice-dock', 'Microphone muted');
    await check(main);
  });

  await t.test('a music bot, and the windows about it', async () => {
    await main.locator(row('MusicBot')).click();
    await main.waitForSelector('.music-playlist-item.active');
    await check(main);
    await press(main, 'Add a song…');
    const form = await program.page('dialog-bot-add-song');
    await form.waitForSelector('input');
    await check(form);
    await press(main, 'Manage…');
    const manager = await program.page('dialog-bot-manage');
    for (const [tab, content] of [
      ['Settings', '.bot-settings'],
      ['Permissions', '.playlist-permission'],
      ['Playlists', '.table-body'],
    ]) {
      await manager.locator(`::-p-aria([name="${tab}"][role="tab"])`).click();
      await manager.waitForSelector(content);
      await check(manager);
    }
    await main.locator(row('Echo')).click();
  });

  for (const [name, button, selector] of [
    ['a menu', '.menu-title', '[role=menu]'],
    ['a dialog with a field', '.side-panel .kq-btn:last-child', '.dialog'],
    ['the question before quitting', '.window-buttons .close', '.dialog'],
  ]) {
    await t.test(`main: ${name}`, async () => {
      await main.locator(button).click();
      await main.waitForSelector(`${selector}:focus-within`);
      await check(main).finally(() => main.keyboard.press('Escape'));
      await main.waitForSelector(selector, { hidden: true });
    });
  }

  for (const name of ['general', 'microphone', 'playback', 'hotkeys', 'whisper', 'nicknames', 'sounds', 'activity', 'extensions', 'plugins']) {
    await t.test(`settings: ${name}`, async () => {
      await ipc(main, 'app:open-settings-window', { page: name });
      const page = await program.page('settings');
      await page.waitForSelector(`[aria-labelledby=tab-${name}] > h2 + *`);
      await check(page);
    });
  }

  for (const [label, channel, payload, content] of windows) {
    await t.test([label, payload?.params?.mode].join(' '), async () => {
      await ipc(main, channel, payload);
      const page = await program.page(label);
      await page.waitForSelector(content);
      await check(page);
    });
  }
});

test('the smallest window can be closed where the menus have long names', async (t) => {
  const program = await startProgram(t, { env: { LANG: 'ru_RU.UTF-8' } });
  const page = await program.page('main');
  await page.waitForSelector('.window-buttons');
  execFileSync('wmctrl', ['-ir', (await program.window('Talvori KQ')).id, '-e', '0,0,0,720,540']);
  await until('its size', () => page.evaluate(() => innerWidth === 720));
  assert.ok((await page.$eval('.window-buttons', (each) => each.getBoundingClientRect().right)) <= 720);
});
