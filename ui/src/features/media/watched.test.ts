import { beforeEach, expect, test, vi } from 'vitest';
import { notices } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import {
  broadcastsOf,
  renewWatched,
  setVolume,
  startWatching,
  stopWatching,
  watch,
  watched,
} from './watched';

const { listeners, network, sound, left } = vi.hoisted(() => ({
  listeners: new Map<string, (event: object) => void>(),
  network: { isCut: false, take: (() => {}) as (server: object, stream: string, track: object) => void },
  sound: { setVolume: vi.fn(), end: () => {} },
  left: [] as string[],
}));
const status = new Store({ state: 'connected' });
const server = { id: 'c1', status } as unknown as Server;
vi.mock('../../backend/backend', () => ({
  onEvent: (name: string, listener: (event: object) => void) => listeners.set(name, listener),
  quietly: (work: Promise<unknown>) => void work.catch(() => {}),
  request: () => Promise.resolve([]),
}));
vi.mock('../../stores/servers', () => ({ onServer: () => ({}), serverById: () => server }));
vi.mock('./playSound', () => ({ playSound: () => sound }));
vi.mock('./streamGuard', () => ({ whyRefused: ({ refusal }: { refusal?: string }) => refusal }));
vi.mock('./sessions', () => {
  const session = {
    watch: (_: string[], join: () => Promise<unknown>) =>
      network.isCut ? Promise.reject(new Error()) : join(),
    leave: async (stream: string) => void left.push(stream),
  };
  return {
    hasSession: () => true,
    onTrack: (take: typeof network.take) => (network.take = take),
    sessionOf: () => session,
  };
});

const screen = (broadcastId: number, uniqueId = 'bob') =>
  ({ clientId: 2, broadcastId, type: 1, uniqueId }) as const;
const list = async (...broadcasts: object[]) => {
  listeners.get('media:on-broadcasts')!({ connectionId: 'c1', broadcasts });
  await vi.advanceTimersByTimeAsync(500);
};

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('window', globalThis);
  watched.set([]);
  startWatching();
});

test('a new broadcast does not move the others in the list', async () => {
  const camera = { clientId: 2, broadcastId: 3, type: 0, uniqueId: 'bob' } as const;
  await list(); // the first call also requests the list from the server
  await list(screen(7));
  await list(camera, screen(7));
  expect(broadcastsOf(server).get()).toEqual([screen(7), camera]);
  await list(camera);
  expect(broadcastsOf(server).get()).toEqual([camera]);
});

test('a broadcast comes back after a reconnect with its volume, but not after the user was disconnected', async () => {
  for (const [state, count] of [
    ['reconnecting', 1],
    ['disconnected', 0],
  ] as const) {
    await list(screen(7));
    await watch(server, screen(7));
    network.take(server, '7', { kind: 'audio' });
    setVolume(watched.get()[0]!, 20);
    status.set({ state });
    stopWatching(server);
    expect(watched.get()).toEqual([]);
    status.set({ state: 'connected' });
    await list(screen(8));
    expect(watched.get(), state).toHaveLength(count);
    network.take(server, '8', { kind: 'audio' });
    expect(sound.setVolume).toHaveBeenLastCalledWith(20);
    watched.set([]);
  }
});

test('after a long sleep no broadcast runs, whenever the lost connection is noticed', async () => {
  const sleeps = () => listeners.get('voice:on-long-sleep')!({});
  const losesLine = () => {
    status.set({ state: 'reconnecting' });
    stopWatching(server);
  };
  for (const order of [[sleeps], [sleeps, losesLine], [losesLine, sleeps]]) {
    await list(screen(7));
    await watch(server, screen(7));
    for (const happens of order) happens();
    status.set({ state: 'connected' });
    await list(screen(8));
    expect(watched.get()).toEqual([]);
  }
});

test('after a restart of the server the user does not watch somebody else with the same number', async () => {
  await list(screen(7));
  await watch(server, screen(7));
  status.set({ state: 'reconnecting' });
  stopWatching(server);
  status.set({ state: 'connected' });
  // Mallory now has Bob's old client number, but this stream must not open by itself
  await list(screen(8, 'mallory'));
  expect(watched.get()).toEqual([]);
});

test('a broadcast also comes back if it failed before the connection was known to be lost', async () => {
  await list(screen(7));
  await watch(server, screen(7));
  network.isCut = true;
  await renewWatched(server, true);
  status.set({ state: 'reconnecting' });
  stopWatching(server);
  expect(watched.get()).toEqual([]);
  network.isCut = false;
  status.set({ state: 'connected' });
  await list(screen(8));
  expect(watched.get()).toHaveLength(1);
});

test('a broadcast that must not be decoded is left at once, and the user reads why', async () => {
  vi.stubGlobal(
    'MediaStream',
    class {
      constructor(readonly tracks: object[]) {}
      getVideoTracks = () => this.tracks;
    },
  );
  await list(screen(7));
  for (const [width, height, why, refusal] of [
    [7680, 4320, ''],
    [4320, 8192, ''],
    [8193, 90, 'media.tooLarge'],
    [4321, 4321, 'media.tooLarge'],
    [640, 480, 'media.watchEnded', 'media.watchEnded'],
  ] as const) {
    const size = { width: 640, height: 480 };
    const track = { kind: 'video', getSettings: () => size };
    notices.set([]);
    watched.set([]);
    await watch(server, screen(7));
    network.take(server, '7', track);
    await vi.advanceTimersByTimeAsync(5000);
    Object.assign(size, { width, height });
    Object.assign(track, { refusal });
    await vi.advanceTimersByTimeAsync(1000);
    expect(watched.get(), `${width} x ${height}`).toHaveLength(why ? 0 : 1);
    expect(notices.get()).toMatchObject(why ? [{ text: why }] : []);
  }
});

test('a track that the user does not watch is refused', async () => {
  await list(screen(7));
  await watch(server, screen(7));
  left.splice(0);
  network.take(server, '7', { kind: 'audio' });
  network.take(server, '8', { kind: 'video' });
  expect(left).toEqual(['8']);
});

test('a stream that cannot be watched leaves no connection open', async () => {
  await list(screen(7));
  left.splice(0);
  network.isCut = true;
  await expect(watch(server, screen(7))).rejects.toThrow();
  network.isCut = false;
  expect(left).toEqual(['7']);
});
