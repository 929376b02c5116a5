import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';

test.each(['connects again', 'closes the tab'])('the notice of a kick goes once the user %s', async (way) => {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', Object.assign(new EventTarget(), { kq: backend.door }));
  vi.stubGlobal('document', { hasFocus: () => true });
  const { connections, serverById, startServers } = await import('../../stores/servers');
  const { notices } = await import('../../stores/dialogs');
  const { showEndElsewhere } = await import('./endElsewhere');
  startServers();
  await vi.waitFor(() => expect(connections.get().list).toHaveLength(2));
  const follow = (state: string) =>
    backend.emit('connection:on-state-changed', { connectionId: 'c2', state } as never);

  // The backend sends the reason for the disconnect before the new state of the tab. So the tab still has the
  // state "connected" for a moment, which must not close the notice.
  showEndElsewhere(serverById('c2')!, 'Harbour: kicked');
  for (const state of ['connected', 'disconnected', 'connecting']) follow(state);
  expect(notices.get()).toHaveLength(1);
  if (way === 'connects again') follow('connected');
  else await backend.door.ipc('connection:disconnect', { connectionId: 'c2' });
  expect(notices.get()).toEqual([]);
});
