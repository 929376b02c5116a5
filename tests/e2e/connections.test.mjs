// Several servers at once, lost and found again.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

test('every tab finds its way back into its channel', async (t) => {
  const servers = [await startServer(t), await startServer(t)];
  const program = await startProgram(t, { env: { LANG: 'en_GB.UTF-8' } });
  const page = await program.page('main');

  const connect = (more) => ipc(page, 'connection:connect', { newTab: true, ...more });
  for (const [server, defaultChannel] of [[0, ''], [1, 'Games/Chess'], [0, 'Quiet corner']])
    assert.equal(await connect({ address: servers[server].address, defaultChannel }), 'connected');

  const list = async () => (await ipc(page, 'connection:list')).connections;
  const channels = async () => {
    const found = [];
    for (const { id } of await list()) {
      const [root] = await ipc(page, 'connection:get-tree', { connectionId: id });
      const walk = (node) =>
        node.children?.forEach((child) => (child.flags?.includes('self') ? found.push(node.name) : walk(child)));
      walk(root);
    }
    return found.join(', ');
  };
  assert.equal(await channels(), 'Lobby, Chess, Quiet corner');

  for (const server of servers) await server.stop();
  await until('the loss of all', async () => (await list()).every(({ state }) => state === 'reconnecting'));
  for (const server of servers) await server.startAgain();
  await until('all tabs', async () => (await list()).every(({ state }) => state === 'connected'), 40_000);
  assert.equal(await channels(), 'Lobby, Chess, Quiet corner');
});

test('a nickname and a link lead to a server, and each failure has its words', async (t) => {
  const server = await startServer(t);
  const [host, port] = server.address.split(':');
  const directory = createServer((_, answer) =>
    answer.end(JSON.stringify({ ok: true, items: { 'our-place': { host, port } } })),
  ).listen(0, '127.0.0.1');
  await once(directory, 'listening');
  t.after(() => directory.close());

  const data = mkdtempSync(join(tmpdir(), 'kq-data-'));
  t.after(() => rmSync(data, { recursive: true, force: true }));
  const service = `http://127.0.0.1:${directory.address().port}`;
  writeFileSync(join(data, 'settings.json'), JSON.stringify({ services: { nicknames: service } }));

  const program = await startProgram(t, {
    args: [`tkqserver://${server.address}?nickname=Linked`],
    env: { LANG: 'en_GB.UTF-8', TALVORI_KQ_DATA: data },
  });
  const page = await program.page('main');
  await page.locator('.dialog .kq-btn-primary').click();
  const own = async () => (await ipc(page, 'connection:get-state')) === 'connected';
  await until('the server of the link', own);
  assert.equal((await ipc(page, 'connection:list')).connections[0].address, server.address);

  assert.equal(await ipc(page, 'connection:connect', { address: 'Our-Place', newTab: true }), 'connected');
  assert.deepEqual(await ipc(page, 'connection:connect', { address: 'nobodys-place', newTab: true }), {
    error: 'Server-Nickname „nobodys-place“ nicht gefunden',
  });
});
