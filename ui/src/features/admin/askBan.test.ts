import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import * as world from '../../../dev/world';

// Mocks the modules that need a browser.
vi.mock('../../components/Fields', () => ({}));
vi.mock('./DurationField', () => ({}));

test('banned people do not stay on the server', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener() {} });
  vi.stubGlobal('document', { documentElement: {}, hasFocus: () => true });
  vi.stubGlobal('BroadcastChannel', class {});
  const { addBan, askBan, banKnown } = await import('./askBan');
  const { dialogs, notices } = await import('../../stores/dialogs');
  const { serverById, startServers } = await import('../../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded).toBe(true));
  const server = serverById('c1')!;
  const people = [
    world.client(1, 1, 'Me', ['self'], { uid: 'me=' }),
    world.client(2, 1, 'Troll', [], { uid: 'troll=' }),
    world.client(3, 1, 'Troll1', [], { uid: 'troll=' }),
    world.client(4, 1, 'Trollo', [], { uid: 'other=' }),
  ];
  server.tree.replace([world.server('S', [world.channel(1, 'Lobby', people)])]);
  backend.answers['connection:get-client-connection-info'] = () => null;
  backend.answers['connection:ban-client'] = () => ({ banned: ['uid'], missing: [] });
  backend.answers['connection:add-ban'] = () => null;
  const asked = async (answer: string) => {
    backend.calls.length = 0;
    await dialogs.get().at(-1)!.buttons.at(-1)!.run!(answer);
    return backend.calls
      .filter(({ channel }) => /ban-client|add-ban|kick/.test(channel))
      .map(({ channel, payload }) => [channel, (payload as { clientId?: number }).clientId])
      .sort();
  };

  // A ban from a complaint or from the list of known people hits all logins of that person.
  banKnown(server, 'troll=', 'Troll');
  expect(await asked('')).toEqual([
    ['connection:ban-client', 2],
    ['connection:ban-client', 3],
  ]);
  banKnown(server, 'gone=', 'Gone');
  expect(await asked('')).toEqual([['connection:add-ban', undefined]]);

  // Somebody who has reconnected while a menu was open is banned where they are now. But if the old login is the
  // user's own, the present one must not be hit.
  for (const [uid, hit] of [
    ['other=', 4],
    ['me=', 9],
  ] as const) {
    askBan(server, [world.client(9, 1, 'Gone', [], { uid })]);
    expect(await asked('')).toEqual([['connection:ban-client', hit]]);
  }

  // After a ban rule was added, the user can also kick the people online whom it matches by name or identity.
  // The user's own login is never kicked.
  backend.answers['connection:test-ban-pattern'] = () => ({ verdict: 'usable', clientIds: [1, 4] });
  await addBan(server, { uid: 'troll=', name: '.*', reason: 'Spam' });
  expect(dialogs.get().at(-1)!.input?.initial).toBe('Spam');
  expect(await asked('Spam')).toEqual([2, 3, 4].map((id) => ['connection:kick-client', id]));

  // If the ban already exists, the user is still asked whether to kick people. An earlier request may have
  // created the ban, although its answer was lost.
  const refuse = (kind: string) => () => {
    throw Object.assign(new Error(), { words: '', kind });
  };
  backend.answers['connection:add-ban'] = refuse('exists');
  await addBan(server, { uid: 'other=' });
  expect(await asked('')).toEqual([['connection:kick-client', 4]]);
  await expect(addBan(server, { uid: 'gone=' })).rejects.toMatchObject({ kind: 'exists' });

  // Another moderator was quicker: the person is banned, so this is no failure.
  backend.answers['connection:ban-client'] = refuse('somebody-else');
  askBan(server, [people[3]!]);
  await asked('');
  expect(notices.get()).toMatchObject([{ isFailure: false }]);
  backend.answers['connection:add-ban'] = () => null;

  const before = dialogs.get().length;
  backend.answers['connection:test-ban-pattern'] = () => ({ verdict: 'usable', clientIds: [] });
  await addBan(server, { name: 'nobody' });
  expect(dialogs.get()).toHaveLength(before);
});

test.each([
  [3_600, 3_600],
  [172_800, 86_400],
  [0, 86_400],
  [-1, 86_400],
])('with %i seconds as the longest ban, the question proposes %i', async (longest, proposed) => {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener() {} });
  const name = 'i_client_ban_max_bantime';
  backend.answers['permissions:get-own'] = () => ({ known: true, values: { [name]: longest } });
  backend.answers['permissions:get-catalog'] = () =>
    ({ permissions: [{ name, id: 1 }], groups: [] }) as never;
  backend.answers['connection:get-client-connection-info'] = () => null;
  const { askBan } = await import('./askBan');
  const { dialogs } = await import('../../stores/dialogs');
  const { catalogOf } = await import('../../stores/rights');
  const { serverById, startServers } = await import('../../stores/servers');
  startServers();
  await vi.waitFor(() => expect(serverById('c1')?.tree.isLoaded && catalogOf('c1')).toBeTruthy());
  askBan(serverById('c1')!, [world.client(2, 1, 'Troll')]);
  await dialogs.get()[0]!.buttons[1]!.run!('');
  const banned = backend.calls.find(({ channel }) => channel === 'connection:ban-client');
  expect(banned?.payload).toMatchObject({ durationSeconds: proposed });
});
