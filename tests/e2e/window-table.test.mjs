// Opens every kind of window and checks its page, size, title and server. A second request must use the same window.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { hear, ipc, shell, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';
import { startSite } from './site.mjs';

const texts = JSON.parse(readFileSync(new URL('../../locales/en.json', import.meta.url), 'utf8'));
const text = (key, value) => texts[key].replace(/\{\w+\}/, value);

// Each row describes a request and the window that it opens.
// `again`: what is different if the same request is sent a second time
// `bound`: whether the window shows the same server as long as it is open. Its route then contains the id of the
// server's tab (TAB). All other windows change when the user switches to another server.
const row = (label, size, title, more) => ({
  label, size, title, channel: `app:open-${label}-window`, route: label, ...more,
});
const bound = (label, size, title, more) =>
  row(label, size, title, { bound: true, route: `${label}?connectionId=TAB`, ...more });
const dialog = (view, size, title, more) =>
  row(`dialog-${view}`, size, title, {
    channel: 'app:open-dialog-window', payload: { view }, route: `dialog/${view}`, ...more,
  });

const kinds = (site) => [
  dialog('favorites', [860, 620], text('window.favorites')),
  dialog('contacts', [820, 600], text('window.contacts')),
  dialog('spatial-3d', [760, 600], text('window.spatial3d')),
  dialog('about', [680, 640], text('window.about')),
  dialog('changelog', [780, 680], text('window.changelog')),
  dialog('problem-report', [700, 680], text('window.problemReport')),
  dialog('feature-request', [660, 600], text('window.featureRequest')),
  dialog('invite-friend', [520, 220], text('window.inviteFriend')),
  dialog('client-log', [980, 660], text('window.clientLog')),
  dialog('ban-list', [980, 640], text('window.banList')),
  dialog('admin-tool', [900, 640], text('window.adminTool'), {
    again: {
      payload: { view: 'admin-tool', params: { mode: 'complaintForm' } },
      route: 'dialog/admin-tool?mode=complaintForm',
      title: text('adminTools.complaintForm'),
      size: [620, 520],
    },
  }),
  dialog('client-db', [980, 640], text('window.clientDb')),
  dialog('privilege-keys', [900, 620], text('window.privilegeKeys')),
  dialog('privilege-key-use', [520, 340], text('window.privilegeKeyUse')),
  dialog('query-manage', [820, 600], text('window.queryManage')),
  dialog('bot-manage', [860, 640], text('window.botManage')),
  dialog('bot-add-song', [540, 260], text('window.botAddSong')),
  dialog('client-connection-info', [560, 620], text('connInfo.client.titleWithNick', 'Zoë B'), {
    payload: { view: 'client-connection-info', params: { nickname: 'Zoë B' } },
    route: 'dialog/client-connection-info?nickname=Zo%C3%AB+B',
  }),
  dialog('server-connection-info', [560, 600], text('window.serverConnectionInfo')),
  bound('server-edit', [680, 460], text('serverEdit.windowTitle')),
  bound('icon-viewer', [720, 480], text('iconViewer.selectTitle'), {
    payload: { select: true },
    route: 'icon-viewer?select=1',
  }),
  bound('permission-editor', [1000, 700], text('permissions.windowTitle')),
  bound('permission-group-create', [420, 320], text('permissionGroup.createTitle')),
  bound('permission-group-rename', [400, 220], text('permissionGroup.renameTitle')),
  bound('server-group-assignment', [420, 480], text('serverGroups.title'), {
    route: 'server-group-assignment?isSelf=0&connectionId=TAB',
  }),
  bound('channel-edit', [680, 460], text('channelEdit.createTitle'), {
    payload: { mode: 'create' },
    route: 'channel-edit?mode=create&connectionId=TAB',
    again: { size: [820, 560] },
  }),
  bound('channel-description', [560, 520], text('channelDescription.title'), {
    route: 'channel-description?mode=server&connectionId=TAB&rev=1',
    again: { route: 'channel-description?mode=server&connectionId=TAB&rev=2' },
  }),
  row('channel-tree', [340, 620], text('channelTree.title')),
  row('connect', [660, 150], text('connect.title'), { grows: true }),
  row('settings', [1100, 720], text('settings.windowTitle'), {
    again: { payload: { page: 'audio' }, route: 'settings?page=microphone' },
  }),
  row('profiles', [960, 640], text('profiles.windowTitle')),
  row('server-list', [980, 620], text('serverList.windowTitle')),
  bound('channel-files', [900, 620], text('channelFiles.windowTitle', 'Hall'), {
    payload: { channelName: 'Hall' },
    route: 'channel-files?channelName=Hall&connectionId=TAB',
    again: {
      payload: { channelName: 'Attic' },
      route: 'channel-files?channelName=Attic&connectionId=TAB',
      title: text('channelFiles.windowTitle', 'Attic'),
    },
  }),
  row('poke-received', [420, 148], text('poke.receivedTitle'), { payload: { message: 'Hi', timestamp: 1 } }),
  row('updater', [540, 620], text('menu.help.checkUpdates')),
  row('profile-create', [480, 280], text('profileCreate.windowTitle')),
  row('url-preview', [1100, 720], 'elsewhere.example: Page one', {
    channel: 'app:open-url-preview',
    payload: { url: `${site.address}one` },
    address: `${site.address}one`,
    again: { payload: { url: `${site.address}two` }, address: `${site.address}two`, title: 'elsewhere.example: Page two' },
  }),
];

// Repeats `look` until it returns `wanted`. If that never happens, the test fails and shows the difference. `look`
// may fail while a page loads.
async function becomes(look, wanted) {
  let seen;
  await until('it', async () => isDeepStrictEqual((seen = await look().catch(String)), wanted)).catch(() =>
    assert.deepEqual(seen, wanted),
  );
}
const reaches = (page, route) => becomes(() => page.evaluate(() => location.hash), `#${route}`);

test('every kind of window', async (t) => {
  const site = await startSite(t);
  const [its, active] = await Promise.all([startServer(t), startServer(t)]);
  const program = await startProgram(t, { env: { ...site.env, LANG: 'en_GB.UTF-8' } });
  const main = await program.page('main');
  for (const { address } of [its, active])
    assert.equal(await ipc(main, 'connection:connect', { address, nickname: 'Mira', newTab: true }), 'connected');
  const tab = (await ipc(main, 'connection:list')).connections[0].id;
  const { id: mainId, width, height } = await program.window('Talvori KQ');
  assert.deepEqual([width, height], [1280, 720]);
  const others = () => program.windows().filter(({ id }) => id !== mainId);

  async function open(kind) {
    assert.equal((await ipc(main, kind.channel, { ...kind.payload, connectionId: tab }))?.error, undefined);
    const page = await (kind.address ? program.pageAt(kind.address) : program.page(kind.label));
    if (!kind.address) {
      await page.waitForSelector('.kq-window');
      await reaches(page, kind.route.replace('TAB', tab));
      assert.equal((await ipc(page, 'connection:get-server-info')).address, (kind.bound ? its : active).address);
    }
    // A window with `grows` adapts its height to its content. For such a window, `size` contains the smallest height.
    const [wide, tall] = kind.size;
    await becomes(
      async () =>
        others().map(({ title, width, height }) => [title, width, kind.grows ? Math.min(height, tall) : height]),
      [[kind.title, wide, tall]],
    );
    return page;
  }

  for (const kind of kinds(site))
    await t.test(kind.label, async (t) => {
      t.after(async () => {
        await shell(main, 'window|close', { label: kind.label });
        await until('the end of the window', () => program.windows().length === 1);
      });
      const page = await open(kind);
      const { id } = await program.window(kind.title);
      if (!kind.address) await page.evaluate(() => (window.isTheFirst = true));

      const again = { ...kind, ...kind.again };
      await open(again);
      assert.equal((await program.window(again.title)).id, id);
      if (!kind.address) assert.ok(await page.evaluate(() => window.isTheFirst), 'its page was loaded anew');
    });
});

test('requests that follow each other closely end in one window, as the last one wants it', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');

  await t.test('while it opens', async () => {
    await main.evaluate(() =>
      Promise.all(['general', 'hotkeys'].map((page) => window.kq.ipc('app:open-settings-window', { page }))),
    );
    const page = await program.page('settings');
    await reaches(page, 'settings?page=hotkeys');

    // The settings window is already open, and the next request makes it show another settings page. After that, the
    // window must still receive events from the program.
    const changes = await hear(page, 'app:on-view-preferences-changed');
    await ipc(main, 'app:open-settings-window', { page: 'playback' });
    await reaches(page, 'settings?page=playback');
    await ipc(main, 'app:patch-view-preferences', {});
    await until('the event', async () => (await changes()).length > 0);
  });

  await t.test('while it closes', async () => {
    await ipc(main, 'app:open-server-edit-window', { connectionId: 'old' });
    await program.page('server-edit');
    await main.evaluate(() => {
      window.kq.shell('plugin:window|close', { label: 'server-edit' });
      return window.kq.ipc('app:open-server-edit-window', { connectionId: 'new' });
    });
    const page = await program.pageAt('kq://app/index.html#server-edit?connectionId=new');
    await page.waitForSelector('.kq-window');
    // This window belongs to a certain server. A window that is opened from it belongs to the same server.
    await ipc(page, 'app:open-permission-editor-window');
    await reaches(await program.page('permission-editor'), 'permission-editor?connectionId=new');
  });
});

test('the poke window keeps its size and stays in sight', async (t) => {
  const program = await startProgram(t);
  await ipc(await program.page('main'), 'app:open-poke-received-window', { message: 'Hi' });
  const page = await program.page('poke-received');
  for (const command of ['toggle_maximize', 'minimize']) await shell(page, `window|${command}`);
  assert.deepEqual([await shell(page, 'window|is_maximized'), await shell(page, 'window|is_minimized')], [false, false]);
});

test('the main window directs the videos it has popped out', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  const labels = () => shell(main, 'window|get_all_windows');
  const direct = (action) => ipc(main, 'app:set-channel-video-window-mode', { action });

  assert.equal((await direct('get')).ok, false);
  await main.evaluate(() => void (window.video = window.open(window.kq.popouts)));
  await until('the video', async () => (await direct('get')).ok);
  assert.ok((await labels()).includes('channel-video-1'));
  assert.deepEqual(await direct('maximize'), { ok: true, maximized: true, fullscreen: false });
  await until('the large video', async () => (await direct('get')).maximized);
  await main.evaluate(() => window.video.close());
  await until('the end of the video', async () => !(await labels()).includes('channel-video-1'));
});
