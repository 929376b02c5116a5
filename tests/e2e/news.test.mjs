// What the maker's services tell: news in the status bar, and servers that everybody may visit.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { systemOpener } from './opener.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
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
  // Each new window asks for the language: only then can it change.
  await (await program.page('updater')).waitForSelector('.kq-window-body');

  // A service that fails takes nothing away.
  answers['/api/news-ticker'] = { ok: false, items: [] };
  const before = asked.length;
  await ipc(main, 'app:sync-application-language', { language: 'de' });
  await until('the question in German', () => asked.slice(before).includes('GET /api/news-ticker?lang=de'));
  if (!(await main.$('.news-popover'))) await main.locator('.news-count').click();
  await shows(main, '.news-popover', '9.1.0 ist');
  await shows(main, '.news-popover', party.text);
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
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-server-list-window');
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
  await main.waitForSelector('.tree-row.self');

  answers['/api/servers'] = (_, answer) => answer.writeHead(500).end('{}');
  await press(list, 'Reload');
  await shows(list, '.failure', 'cannot be reached');
});

test('without services nothing is shown, and the window says what is missing', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.status-bar');
  await ipc(main, 'app:open-server-list-window');
  await shows(await program.page('server-list'), '.failure', 'services.serverList');
  assert.equal(await main.$('.status-news'), null);
});
