// Several servers at once, lost and found again.
import assert from 'node:assert/strict';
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
