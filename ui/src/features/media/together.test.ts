import { beforeEach, expect, test } from 'vitest';
import type { Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import { hear, together, videoIn } from './together';

const ana = { clientId: 2, clientUniqueId: 'ana', clientName: 'Ana' };
const bob = { clientId: 3, clientUniqueId: 'bob', clientName: 'Bob' };
const server = {
  tree: { self: new Store({ parentId: 'ch-1', meta: { clid: 1, uid: 'me' } }) },
} as unknown as Server;
const video = (id: string) => ({ videoUrl: `https://videos.example.org/watch?v=${id}` });
const first = 'abcdefghi-_';
const second = 'ABCDEFGHI-_';

beforeEach(() => together.set([]));

test('an address tells nothing but its video', () => {
  for (const [address, id] of [
    [first, first],
    [`https://videos.example.org/watch?list=PLabcdefghijklmn&v=${first}&t=5`, first],
    [`https://v.example/${first}?t=5`, first],
    [`https://videos.example.org/watch?v=${first}x`, ''],
    [`javascript:alert("${first}")`, ''],
    ['', ''],
  ])
    expect(videoIn(address!), address).toBe(id);
});

test('only who leads is followed, and guests where he lets them', () => {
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
  hear(server, { type: 'update-status', payload: { guestControl: true } }, ana);
  hear(server, choice, bob);
  expect(together.get()).toMatchObject([{ video: second, leader: { name: 'Ana' } }]);

  hear(server, { type: 'player-closed', payload: {} }, bob);
  expect(together.get()).toHaveLength(1);
  hear(server, { type: 'player-closed', payload: {} }, ana);
  expect(together.get()).toEqual([]);
});
