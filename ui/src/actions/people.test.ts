import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';
import * as world from '../../dev/world';
import type { ClientNode } from '../backend/tree';

test('a kick or move reaches the person in the question, even after a new login, but no other login of theirs', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { documentElement: {}, hasFocus: () => true });
  vi.stubGlobal('BroadcastChannel', class {});
  const { askKick, moveClients } = await import('./people');
  const { dialogs } = await import('../stores/dialogs');
  const { serverById, startServers } = await import('../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));
  const server = serverById('c1')!;

  const ana = (clid: number) => world.client(clid, 1, 'Ana', [], { uid: 'ana=' });
  const vault = { ...world.channel(2, 'Vault', []), flags: ['password' as const] };
  const show = (...logins: number[]) =>
    server.tree.replace([world.server('S', [world.channel(1, 'Lobby', logins.map(ana)), vault])]);
  backend.answers['connection:move-clients'] = ({ password }) => {
    if (password === undefined)
      throw Object.assign(new Error(), { words: 'closed', kind: 'channel-password' });
    return null;
  };
  const answered = async (ask: (people: ClientNode[]) => void, ...then: number[]) => {
    show(2, 3); // Ana has two logins: number 2 is left over from a lost connection
    const asked = dialogs.get().length;
    ask([server.tree.client('u-2')!]);
    await vi.waitFor(() => expect(dialogs.get()).toHaveLength(asked + 1));
    show(...then);
    backend.calls.length = 0;
    await Promise.resolve(dialogs.get().at(-1)!.buttons.at(-1)!.run!('')).catch(() => {});
    return backend.calls.flatMap(({ channel, payload }) => (/kick|move/.test(channel) ? payload : []));
  };
  const kick = (people: ClientNode[]) => askKick(server, people, 'server');
  const move = (people: ClientNode[]) => moveClients(server, people, 'ch-2');

  // The user wants to kick Ana's login 2, but it ends while the dialog is open. The program must not kick
  // Ana's login 3 instead: it already existed when the dialog opened, and the user has not chosen it.
  expect(await answered(kick, 3)).toMatchObject([{ clientId: 2 }]);
  expect(await answered(kick, 3, 9)).toMatchObject([{ clientId: 9 }]);
  expect(await answered(move, 3)).toEqual([]);
  expect(await answered(move, 3, 9)).toMatchObject([{ clientIds: [9] }]);
});

test('a user who changes their mind while entering a channel ends up in their own', async () => {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal(
    'BroadcastChannel',
    vi.fn(() => ({ postMessage() {} })),
  );
  const { joinChannel } = await import('./people');
  const { serverById, startServers } = await import('../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));
  const server = serverById('c1')!;
  const own = world.channel(1, 'Lobby', [world.client(5, 1, 'Me', ['self'])]);
  server.tree.replace([world.server('S', [own, world.channel(2, 'Vault', [])])]);
  const joined: unknown[] = [];
  backend.answers['connection:join-channel'] = ({ channelId }) => {
    joined.push(channelId);
    return new Promise<null>(() => {});
  };
  for (const channel of ['ch-1', 'ch-2', 'ch-1']) joinChannel(server, channel);
  await vi.waitFor(() => expect(joined).toEqual(['ch-2', 'ch-1']));
});

test('a changed nickname holds the next day, and for the next server if it was the usual one', async () => {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  const { askNickname } = await import('./people');
  const { dialogs } = await import('../stores/dialogs');
  const { settings } = await import('../stores/settings');
  const { serverById, startServers } = await import('../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));
  settings.change({ nickname: 'Ben' });
  const favorite = { id: 'same', label: '', address: serverById('c1')!.address, nickname: 'Captain' };
  const others = [
    { ...favorite, id: 'other server', address: 'quay.example' },
    { ...favorite, id: 'other name', nickname: 'Guest' },
  ];
  backend.answers['bookmarks:list'] = () => [favorite, ...others];
  for (const [cameAs, kept] of [
    ['Captain', 'Ben'],
    ['Ben', 'Cleo'],
  ] as const) {
    backend.answers['connection:get-login'] = () => ({ address: 'harbour.example', nickname: cameAs });
    askNickname(serverById('c1')!);
    await dialogs.get().at(-1)!.buttons.at(-1)!.run!('Cleo');
    expect(settings.get().nickname).toBe(kept);
  }
  const saved = () =>
    backend.calls.flatMap(({ channel, payload }) => (channel === 'bookmarks:save' ? payload : []));
  await vi.waitFor(() => expect(saved()).toEqual([{ ...favorite, nickname: 'Cleo' }]));
});
