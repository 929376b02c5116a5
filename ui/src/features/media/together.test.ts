import { beforeEach, expect, test, vi } from 'vitest';
import * as world from '../../../dev/world';
import { ChannelTree } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import { choose, hear, stopTogether, together, videoIn } from './together';

vi.mock('../../backend/backend', () => ({
  onEvent: () => () => {},
  quietly: () => {},
  request: () => Promise.resolve(null),
}));
vi.mock('../../stores/servers', () => ({ onServer: () => ({}) }));

const ana = { clientId: 2, clientUniqueId: 'ana', clientName: 'Ana' };
const bob = { clientId: 3, clientUniqueId: 'bob', clientName: 'Bob' };
const tree = new ChannelTree();
const server = { tree, status: new Store({ state: 'connected' }) } as unknown as Server;
// Who is in the user's channel, and who in the other one.
const seat = (here: string[], elsewhere: string[] = []) => {
  const numbers: Record<string, number> = { Ana: 2, Bob: 3 };
  const people = (channel: number, names: string[]) =>
    names.map((name) => world.client(numbers[name]!, channel, name));
  const lobby = [world.client(1, 1, 'Me', ['self']), ...people(1, here)];
  tree.replace([
    world.server('S', [world.channel(1, 'Lobby', lobby), world.channel(2, 'Games', people(2, elsewhere))]),
  ]);
};
const video = (id: string) => ({ videoUrl: `https://videos.example.org/watch?v=${id}` });
const first = 'abcdefghi-_';
const second = 'ABCDEFGHI-_';

beforeEach(() => {
  together.set([]);
  seat(['Ana', 'Bob']);
});

test('an address tells nothing but its video', () => {
  for (const [address, id] of [
    [first, first],
    [`https://videos.example.org/watch?list=PLabcdefghijklmn&v=${first}&t=5`, first],
    [`https://videos.example.org/watch?from=frontpage-1&v=${first}`, first],
    [`https://v.example/${first}?t=5`, first],
    [`https://videos.example.org/watch?v=${first}x`, ''],
    [`javascript:alert("${first}")`, ''],
    ['', ''],
  ])
    expect(videoIn(address!), address).toBe(id);
});

test('only who leads is followed, and guests where he lets them', async () => {
  hear(server, { type: 'control', payload: { ...video(first), followingId: 3 } }, ana);
  expect(together.get()).toEqual([]); // she follows somebody whom we have not heard
  hear(server, { type: 'update-status', payload: { ...video(first), followingId: 2 } }, ana);
  expect(together.get()).toMatchObject([{ video: first, hasJoined: false, leader: { name: 'Ana' } }]);

  const choice = {
    type: 'control',
    payload: { ...video(second), followingId: 2, guestControl: true },
  } as const;
  hear(server, choice, bob);
  expect(together.get()).toMatchObject([{ video: first, guestsMay: false }]);
  await expect(choose(server, second)).rejects.toThrow(); // nor does the user lead beside her
  hear(server, { type: 'update-status', payload: { guestControl: true } }, ana);
  hear(server, choice, bob);
  expect(together.get()).toMatchObject([{ video: second, leader: { name: 'Ana' } }]);

  hear(server, { type: 'player-closed', payload: {} }, bob);
  expect(together.get()).toHaveLength(1);
  hear(server, { type: 'player-closed', payload: {} }, ana);
  expect(together.get()).toEqual([]);
});

test('only people in the same channel watch together', () => {
  const begins = { type: 'control', payload: video(first) } as const;
  seat(['Bob'], ['Ana']);
  hear(server, begins, ana);
  expect(together.get()).toEqual([]);

  seat(['Ana', 'Bob']);
  hear(server, begins, ana);
  seat(['Ana'], ['Bob']);
  expect(together.get()).toHaveLength(1);
  seat([], ['Ana', 'Bob']);
  expect(together.get()).toEqual([]);
});

test('what a lost line has ended goes on when it is back soon', () => {
  const lose = () => {
    server.status.change({ state: 'reconnecting' });
    stopTogether(server);
    expect(together.get()).toEqual([]);
    server.status.change({ state: 'connected' });
  };
  const begins = { type: 'control', payload: video(first) } as const;
  hear(server, begins, ana);
  together.set(together.get().map((each) => ({ ...each, hasJoined: true })));
  lose();
  expect(together.get()).toEqual([]); // until she is heard again
  hear(server, { type: 'update-status', payload: video(first) }, { ...ana, clientId: 3 }); // her number is new
  expect(together.get()).toMatchObject([{ leader: { name: 'Ana' }, hasJoined: true }]);

  together.set(together.get().map((each) => ({ ...each, leader: null })));
  lose();
  expect(together.get()).toMatchObject([{ video: first, leader: null, hasJoined: true }]);

  hear(server, begins, ana);
  together.set([]);
  hear(server, begins, bob);
  expect(together.get()).toMatchObject([{ hasJoined: false }]);
});
