import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';

test('a user whom others move on at once has been cut off in the first channel', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', Object.assign(new EventTarget(), { kq: backend.door, setTimeout }));
  vi.stubGlobal('document', { hasFocus: () => true });
  const { serverById, startServers } = await import('../../stores/servers');
  startServers();
  (await import('./ownPlace')).watchOwnPlaces();
  await vi.waitFor(() => expect(serverById('c1')?.tree.self.get()).toBeTruthy());
  const { chat, tree } = serverById('c1')!;
  await vi.waitFor(() => expect(chat.channel).toBeTruthy());
  const self = tree.self.get()!;
  const [first, second] = ['ch-1', 'ch-2', 'ch-3'].filter((id) => id !== self.parentId);
  chat.open(self.parentId!);
  chat.drafts.set(self.parentId!, 'half a sen');
  // The page has just drawn something, so it takes the changes of the tree together, a little later.
  backend.emit('connection:on-tree-patched', { connectionId: 'c1', changed: [], removed: [] });
  for (const parentId of [first!, second!]) {
    backend.emit('connection:on-moved', { connectionId: 'c1', message: 'A bot has moved you.' });
    const changed = [{ ...self, parentId }];
    backend.emit('connection:on-tree-patched', { connectionId: 'c1', changed, removed: [] });
  }
  await vi.waitFor(() => expect(chat.channel).toBe(second));
  expect(chat.cutOff).toBe(self.parentId);
});
