import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('nobody is known by another identity than his favorite says, unless he agrees', async () => {
  const backend = playBackend({ connected: false });
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  const { connectFavorite, reconnect } = await import('./connect');
  const { dialogs } = await import('../stores/dialogs');
  const connects = () => backend.calls.filter(({ channel }) => channel === 'connection:connect');

  const favorite = { id: 'f', label: 'Harbour', address: 'harbour.example', nickname: 'Ann' };
  await connectFavorite({ ...favorite, identityId: 'deleted' });
  expect(connects()).toEqual([]);
  const [question] = dialogs.get();
  await question!.buttons.find(({ kind }) => !kind)!.run!('');
  expect(connects().map(({ payload }) => payload)).toMatchObject([{ identityId: 'i1' }]);

  // One that names none goes on with whichever is the active one.
  backend.answers['bookmarks:list'] = () => [favorite];
  backend.answers['connection:connect'] = ({ identityId }) => {
    if (!identityId) throw Object.assign(new Error(), { words: 'gone', kind: 'identity-gone' });
    return 'connected';
  };
  reconnect({ id: 'c1', address: favorite.address });
  await vi.waitFor(() => expect(dialogs.get()).toHaveLength(2));
  await dialogs
    .get()
    .at(-1)!
    .buttons.find(({ kind }) => !kind)!.run!('');
  expect(backend.calls.filter(({ channel }) => channel === 'bookmarks:save')).toEqual([]);

  // It leads to the tab that it has opened, though he has taken another name there.
  const tab = { id: 'c1', address: favorite.address, state: 'connected' };
  backend.answers['connection:list'] = () => ({ activeConnectionId: 'c1', connections: [tab] }) as never;
  backend.answers['connection:get-login'] = () => ({ ...favorite, nickname: 'Bob', cameAs: 'Ann' });
  const before = connects().length;
  for (const nickname of ['Ann', 'Bob']) await connectFavorite({ ...favorite, nickname });
  expect(connects()).toHaveLength(before);
  await connectFavorite({ ...favorite, nickname: 'Cid' });
  expect(connects()).toHaveLength(before + 1);
});
