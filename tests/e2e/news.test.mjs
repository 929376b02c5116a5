// The maker's services send news for the status bar and a list of public servers.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { systemOpener } from './opener.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

function homeWith(services) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify({ services }));
  return home;
}

const newer = { platform: 'linux', version: { major: 9, minor: 1, patch: 0, timestamp: 1 } };

test('news in the status bar', async (t) => {
  const opener = systemOpener(t);
  const party = { id: 1, sort_order: 1, text: '<b>Party</b> on Sunday', url: 'https://example.org/party' };
  const { answers, asked, services } = await startServices(t, {
    '/api.php': { beta: [newer] },
    '/api/news-ticker': ({ url }, answer) =>
      answer.end(JSON.stringify({ ok: true, items: url.endsWith('=en') ? [party] : [{ ...party, text: 'Feier' }] })),
  });
  const program = await startProgram(t, { home: homeWith(services), env: { ...english.env, ...opener.env } });
  const main = await program.page('main');

  await main.locator('.news-count').click();
  await shows(main, '.news-popover', '<b>Party</b> on Sunday');
  await press(main, party.text);
  await until('the page about it', () => opener.opened().includes(party.url));
  await main.locator('.news-popover .link-btn').click();
  // Each new window sets the program's language when it loads. So the test waits for the window before it changes the
  // language.
  await (await program.page('updater')).waitForSelector('.kq-window-body');

  // If a service fails, the status bar still shows the old news.
  answers['/api/news-ticker'] = { ok: false, items: [] };
  const before = asked.length;
  await ipc(main, 'app:sync-application-language', { language: 'de' });
  await until('the question in German', () => asked.slice(before).includes('GET /api/news-ticker?lang=de'));
  // The test repeats two steps until the German news appear, because other windows can undo them:
  // - It sets the language to German. The page that is preloaded for the next window may set it back to English.
  // - It opens the list of news. The updater's window, which is just opening, may close the list.
  await until('the news in German', async () => {
    await ipc(main, 'app:sync-application-language', { language: 'de' });
    if (!(await main.$('.news-popover'))) await main.locator('.news-count').click();
    const shown = await main.$eval('.news-popover', (list) => list.innerText).catch(() => '');
    return shown.includes('9.1.0 ist') && shown.includes(party.text);
  });
});

test('the server list', async (t) => {
  const server = await startServer(t);
  const [host, port] = server.address.split(':');
  const { answers, services } = await startServices(t, {
    '/api/servers': {
      ok: true,
      servers: [
        { name: 'Harbour', host, port },
        { name: 'Mill', host: 'mill.example' },
      ],
    },
  });
  const program = await startProgram(t, { ...english, home: homeWith(services) });
  const main = await program.page('main');
  await press(main, 'Browse public servers');
  const list = await program.page('server-list');

  await list.locator('input[type=search]').fill('harb');
  await shows(list, '.table-note', '1 of 2');
  await list.locator('.table-body [role=row]').click();
  for (const time of ['first', 'second']) {
    await press(list, 'Save as favorite');
    await shows(list, '.notices', 'Harbour');
    const saved = await ipc(main, 'bookmarks:list');
    assert.deepEqual(
      saved.map(({ label, address }) => [label, address]),
      [['Harbour', server.address]],
      time,
    );
  }
  await press(list, 'Connect');
  // The user has not entered a name yet, so the window asks for it.
  await write(list, 'Your name', 'Mira');
  await list.keyboard.press('Enter');
  await main.waitForSelector(`${row('Mira')}.self`);
  await until('the server in front', () => main.evaluate(() => document.hasFocus()));

  answers['/api/servers'] = (_, answer) => answer.writeHead(500).end('{}');
  await press(list, 'Reload');
  await shows(list, '.failure', 'cannot be reached');
});

test('the user is thanked for a feature request that has arrived', async (t) => {
  const { services } = await startServices(t, {
    '/feature-requests': ({ method }, answer) =>
      answer
        .setHeader('Set-Cookie', 'visit=1')
        .end(method === 'GET' ? '<input name="csrf_token" value="1">' : '<div class="fr-success">Thanks</div>'),
  });
  const program = await startProgram(t, { ...english, home: homeWith(services) });
  const main = await program.page('main');
  await ipc(main, 'app:open-dialog-window', { view: 'feature-request' });
  const wish = await program.pageAt('kq://app/index.html#dialog/feature-request');
  await write(wish, 'In a few words', 'Colors');
  await write(wish, 'What is missing, and what do you need it for?', 'More of them');
  await press(wish, 'Send');
  await shows(wish, '[role=status]', 'Thank you');
  wish.keyboard.press('Enter').catch(() => {}); // the window may close before the key is released
  await until('the end of the window', () => program.windows().length === 1);
});

test('without services nothing is shown, and the window says what is missing', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.status-bar');
  await ipc(main, 'app:open-server-list-window');
  await shows(await program.page('server-list'), '.failure', 'services.serverList');
  assert.equal(await main.$('.status-news'), null);
});
