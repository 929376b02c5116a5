import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import * as world from '../../../dev/world';

test('where people come and go all the time, screen readers only read out the first ones', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true, documentElement: {} });
  const { announced } = await import('../../stores/dialogs');
  const { activateServer, serverById, startServers } = await import('../../stores/servers');
  const { announceVisitors } = await import('./announceVisitors');
  startServers();
  await vi.waitFor(() => expect(serverById('c2')?.tree.self.get()).toBeTruthy());
  announceVisitors();
  const { tree } = serverById('c1')!;
  const enter = (clid: number) => {
    const lobby = tree.channel('ch-2')!;
    const children = [...lobby.children, `u-${clid}`];
    tree.patch({ changed: [{ ...lobby, children }, world.client(clid, 2, `Guest ${clid}`)], removed: [] });
  };
  for (let clid = 20; clid < 23; clid++) enter(clid);
  // The user looks at another server for a moment. This must not start the count again.
  await activateServer('c2');
  await activateServer('c1');
  for (let clid = 23; clid < 30; clid++) enter(clid);
  expect(announced.get()).toHaveLength(3);
});
