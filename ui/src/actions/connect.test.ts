import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('a favourite never connects with another identity than its own, unless the user agrees', async () => {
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

  // The favourite has no identity, so the client connects with the active one.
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

  // The user has connected as "Ann" and then changed their nickname to "Bob". A favourite with either of
  // these names leads to the open tab, and only one with a third name opens a new connection.
  const tab = { id: 'c1', address: favorite.address, state: 'connected' };
  backend.answers['connection:list'] = () => ({ activeConnectionId: 'c1', connections: [tab] }) as never;
  backend.answers['connection:get-login'] = () => ({ ...favorite, nickname: 'Bob', cameAs: 'Ann' });
  const before = connects().length;
  for (const nickname of ['Ann', 'Bob']) await connectFavorite({ ...favorite, nickname });
  expect(connects()).toHaveLength(before);
  await connectFavorite({ ...favorite, nickname: 'Cid' });
  expect(connects()).toHaveLength(before + 1);
});

test.each(['a favorite', '"Connect again"'])(
  'favourites store the new password after connecting with %s',
  async (way) => {
    const backend = playBackend({ connected: false });
    vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
    vi.stubGlobal('document', { hasFocus: () => true });
    const { connectFavorite, reconnect } = await import('./connect');
    const { dialogs } = await import('../stores/dialogs');
    dialogs.set([]);

    const favorite = {
      id: 'old',
      label: 'Harbour',
      address: 'harbour.example',
      nickname: 'Ann',
      password: 'old',
    };
    const favorites = [
      favorite,
      { ...favorite, id: 'none', address: 'Harbour.example:9987', password: undefined },
      { ...favorite, id: 'other password', password: 'for guests' },
      { ...favorite, id: 'other server', address: 'quay.example' },
    ];
    let tried: string | undefined = 'old';
    const learned: unknown[] = [];
    backend.answers['bookmarks:list'] = () => favorites;
    backend.answers['bookmarks:save'] = ({ id, password }) => {
      learned.push([id, password]);
      return favorites;
    };
    backend.answers['connection:get-login'] = () => ({ ...favorite, password: tried });
    backend.answers['connection:connect'] = ({ password }) => {
      tried = password ?? tried;
      if (tried !== 'new') throw Object.assign(new Error(), { words: 'wrong', kind: 'password' });
      return 'connected';
    };
    if (way === 'a favorite') await connectFavorite(favorite);
    else reconnect({ id: 'c1', address: favorite.address });
    await vi.waitFor(() => expect(dialogs.get()).toHaveLength(1));
    const answer = dialogs.get()[0]!.buttons.find(({ kind }) => kind === 'primary')!.run!;
    await expect(answer('mistyped')).rejects.toMatchObject({ kind: 'password' });
    expect(learned).toEqual([]);
    await answer('new');
    await vi.waitFor(() =>
      expect(learned).toEqual([
        ['old', 'new'],
        ['none', 'new'],
      ]),
    );
  },
);
