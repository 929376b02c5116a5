import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as world from '../../../dev/world';
import { ChannelTree } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import { choose, hear, together, videoIn } from './together';

const request = vi.hoisted(() => vi.fn(() => Promise.resolve(null)));
vi.mock('../../backend/backend', () => ({ onEvent: () => () => {}, quietly: () => {}, request }));
vi.mock('../../stores/servers', () => ({ onServer: () => ({}) }));

const ana = { clientId: 2, clientUniqueId: 'ana', clientName: 'Ana' };
const bob = { clientId: 3, clientUniqueId: 'bob', clientName: 'Bob' };
const tree = new ChannelTree();
const server = { tree, status: new Store({ state: 'connected' }) } as unknown as Server;
// Puts people into the user's channel (`here`) and into another channel (`elsewhere`).
const seat = (
  here: string[],
  elsewhere: string[] = [],
  numbers: Record<string, number> = { Ana: 2, Bob: 3 },
) => {
  const people = (channel: number, names: string[]) =>
    names.map((name) => world.client(numbers[name]!, channel, name, [], { uid: name.toLowerCase() }));
  const lobby = [world.client(numbers.Me ?? 1, 1, 'Me', ['self']), ...people(1, here)];
  tree.replace([
    world.server('S', [world.channel(1, 'Lobby', lobby), world.channel(2, 'Games', people(2, elsewhere))]),
  ]);
};
const video = (id: string) => ({ videoUrl: `https://videos.example.org/watch?v=${id}` });
const first = 'abcdefghi-_';
const second = 'ABCDEFGHI-_';

beforeEach(() => {
  vi.useFakeTimers();
  request.mockClear();
  together.set([]);
  seat(['Ana', 'Bob']);
});
afterEach(() => void vi.useRealTimers());

test('nothing but the id of the video is taken from an address', () => {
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

test('only the leader controls the video, and others if the leader allows it', async () => {
  hear(server, { type: 'control', payload: { ...video(first), followingId: 3 } }, ana);
  // Ana reports a video, but somebody else is its leader. Only the leader can start a video for others, so
  // the user sees no video.
  expect(together.get()).toEqual([]);
  hear(server, { type: 'update-status', payload: { ...video(first), followingId: 2 } }, ana);
  expect(together.get()).toMatchObject([{ video: first, hasJoined: false, leader: { name: 'Ana' } }]);

  const choice = {
    type: 'control',
    payload: { ...video(second), followingId: 2, guestControl: true },
  } as const;
  hear(server, choice, bob);
  expect(together.get()).toMatchObject([{ video: first, guestsMay: false }]);
  await expect(choose(server, second)).rejects.toThrow(); // the user may not choose another video, either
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

test('people in a new channel do not learn what the user has watched in the old one', async () => {
  await choose(server, first);
  request.mockClear();
  const me = world.client(1, 2, 'Me', ['self']);
  tree.replace([world.server('S', [world.channel(1, 'Lobby', []), world.channel(2, 'Games', [me])])]);
  expect(together.get()).toEqual([]);
  expect(request).not.toHaveBeenCalled();
});

test('the video goes on while a connection is lost, with the same leader', () => {
  const begins = { type: 'control', payload: video(first) } as const;
  hear(server, begins, ana);
  together.set(together.get().map((each) => ({ ...each, hasJoined: true })));
  server.status.change({ state: 'reconnecting' });
  seat([]);
  vi.advanceTimersByTime(60_000);
  server.status.change({ state: 'connected' });
  seat(['Bob', 'Ana'], [], { Bob: 2, Ana: 3 }); // after the reconnect everybody has a new number
  hear(server, { type: 'control', payload: { ...video(second), followingId: 3 } }, { ...bob, clientId: 2 });
  expect(together.get()).toMatchObject([{ video: first, hasJoined: true }]);
  hear(server, { type: 'update-status', payload: video(second) }, { ...ana, clientId: 3 });
  expect(together.get()).toMatchObject([{ video: second, leader: { id: 3 }, hasJoined: true }]);

  const ends = () => {
    vi.advanceTimersByTime(15_000);
    expect(together.get()).toHaveLength(1);
    vi.advanceTimersByTime(15_000);
    expect(together.get()).toEqual([]);
  };
  vi.advanceTimersByTime(30_000);
  seat(['Bob']);
  ends();

  // Ana is the leader of the video. If she or the user loses the connection, she has to report the video
  // again after the reconnect. If she does not, the video ends for the user, because Ana may have ended it in
  // the meantime.
  for (const lost of ['my', 'her']) {
    seat(['Ana']);
    hear(server, begins, ana);
    if (lost === 'my') server.status.change({ state: 'reconnecting' });
    else seat([]);
    server.status.change({ state: 'connected' });
    seat(['Ana'], [], { Ana: lost === 'my' ? 2 : 4 });
    ends();
  }

  // If the connection is lost twice, the second wait for the leader is as long as the first.
  for (const lost of ['my', 'her']) {
    seat(['Ana']);
    hear(server, begins, ana);
    for (let times = 0; times < 2; times++) {
      vi.advanceTimersByTime(20_000);
      if (lost === 'my') server.status.change({ state: 'reconnecting' });
      else seat([]);
      server.status.change({ state: 'connected' });
      if (times === 0 && lost === 'her') {
        seat(['Ana']);
        hear(server, begins, ana);
      }
    }
    ends();
  }
});

test('if two people start a video at the same moment, everybody follows the same one', async () => {
  const begins = (id: string) => ({ type: 'control', payload: video(id) }) as const;
  for (const [one, other] of [
    [ana, bob],
    [bob, ana],
  ] as const) {
    together.set([]);
    hear(server, begins(one === ana ? first : second), one);
    hear(server, begins(other === ana ? first : second), other);
    expect(together.get()).toMatchObject([{ video: first, leader: { name: 'Ana' } }]);
  }
  for (const [number, leader] of [
    [1, null],
    [9, { name: 'Ana' }],
  ] as const) {
    seat(['Ana', 'Bob'], [], { Me: number, Ana: 2, Bob: 3 });
    together.set([]);
    await choose(server, second);
    hear(server, begins(first), ana);
    expect(together.get()).toMatchObject([{ leader, hasJoined: true }]);
  }

  // Two people have started a video, but not at the same moment: Bob's has been running for 10 s. So Ana's
  // new video does not replace it.
  together.set([]);
  hear(server, begins(second), bob);
  vi.advanceTimersByTime(10_000);
  hear(server, begins(first), ana);
  expect(together.get()).toMatchObject([{ leader: { name: 'Bob' } }]);
});

test('people who come later are soon told about the video', async () => {
  await choose(server, first);
  seat(['Ana']);
  vi.advanceTimersByTime(2000);
  request.mockClear();
  seat([]);
  vi.advanceTimersByTime(2000);
  expect(request).not.toHaveBeenCalled();
  seat(['Ana', 'Bob']);
  vi.advanceTimersByTime(2000);
  expect(request).toHaveBeenCalledOnce();
});
