import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import type { BotState } from './channels';

const page = Object.assign(new EventTarget(), { hidden: false, hasFocus: () => true });

async function start() {
  const backend = playBackend();
  const bot = {
    ...((await backend.answers['connection:get-bot-info']!({ botId: 'u-10' })) as BotState),
    currentTrackId: 1,
    playerState: 2,
    replayIndex: 10_000,
    maxIndex: 60_000,
  };
  const told = { ...bot };
  backend.answers['connection:load-bot-info'] = () => ({ ...told });
  backend.answers['connection:get-bot-info'] = () => ({ ...told });
  vi.stubGlobal('document', page);
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.resetModules();
  const { startServers, serverById } = await import('../../stores/servers');
  startServers();
  await vi.advanceTimersByTimeAsync(500);
  const server = serverById('c1')!;
  const { Player } = await import('./player');
  const player = new Player(server, server.tree.client('u-10')!);
  const asked = () =>
    backend.calls
      .splice(0)
      .flatMap(({ channel }) => (channel.endsWith('-bot-info') ? [channel.slice(11, 15)] : []));
  const end = player.follow();
  await vi.advanceTimersByTimeAsync(1);
  asked();
  return { player, told, backend, asked, end };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a hidden page sends no requests, and the server is asked again when it becomes visible', async () => {
  const { asked, end } = await start();
  const turn = (hidden: boolean) => {
    page.hidden = hidden;
    page.dispatchEvent(new Event('visibilitychange'));
  };
  await vi.advanceTimersByTimeAsync(3500);
  expect(asked()).toEqual(['get-', 'get-', 'get-']);
  turn(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked()).toEqual([]);
  turn(false);
  await vi.advanceTimersByTimeAsync(1500);
  expect(asked()).toEqual(['load', 'get-']);
  end();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked()).toEqual([]);
});

test('a bot that the server reports only after the login is followed, too', async () => {
  const { backend, asked, told } = await start();
  backend.answers['connection:get-bot-info'] = backend.answers['connection:load-bot-info'] = () => null;
  await vi.advanceTimersByTimeAsync(2500);
  asked();
  backend.answers['connection:get-bot-info'] = backend.answers['connection:load-bot-info'] = () => told;
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked()).toEqual(['load', 'get-']);
});

test('the position of a song runs on between two reports, stops in a pause, and jumps when somebody seeks', async () => {
  const { player, told } = await start();
  const seconds = () => Math.round(player.position() / 1000);
  await vi.advanceTimersByTimeAsync(5000);
  expect(seconds()).toBe(15);
  told.replayIndex = 15_000; // a late report: the position of a second ago
  await vi.advanceTimersByTimeAsync(1000);
  expect(seconds()).toBe(16);
  told.replayIndex = 40_000;
  await vi.advanceTimersByTimeAsync(1000);
  expect(seconds()).toBeGreaterThanOrEqual(40);
  told.playerState = 3;
  await vi.advanceTimersByTimeAsync(1000);
  const paused = seconds();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(seconds()).toBe(paused);
  Object.assign(told, { currentTrackId: 2, replayIndex: 0, playerState: 2 });
  await vi.advanceTimersByTimeAsync(1000);
  expect(seconds()).toBeLessThanOrEqual(1);
});

test('a live broadcast, which always seems to be over, does not flood the server with requests', async () => {
  const { told, asked } = await start();
  const live = setInterval(() => (told.replayIndex = told.maxIndex += 1000), 1000);
  told.replayIndex = told.maxIndex;
  await vi.advanceTimersByTimeAsync(60_000);
  clearInterval(live);
  expect(asked().filter((channel) => channel === 'load').length).toBeLessThanOrEqual(12);
});

test('an order shows its result at once, and a refusal takes it back', async () => {
  const { player, told } = await start();
  const seconds = () => Math.round(player.position() / 1000);
  const seek = (work: Promise<BotState | null>) => player.order(() => work, { replayIndex: 30_000 });
  let refuse = (_: Error) => {};
  const refused = seek(new Promise((_, fail) => (refuse = fail)));
  await vi.advanceTimersByTimeAsync(2000); // the server still reports the old position
  expect(seconds()).toBe(32);
  refuse(new Error('no'));
  await expect(refused).rejects.toThrow('no');
  expect(seconds()).toBe(12);
  await seek(Promise.resolve({ ...told, replayIndex: 31_000 }));
  expect(seconds()).toBe(31);

  // The user jumps twice in the song. The server refuses both jumps.
  told.playerState = 3;
  told.replayIndex = 31_000;
  await vi.advanceTimersByTimeAsync(1000);
  const paused = seconds();
  const refusals = [1, 2].map(() => seek(Promise.reject(new Error('no'))).catch(() => {}));
  expect(seconds()).toBe(30);
  await Promise.all(refusals);
  await vi.advanceTimersByTimeAsync(2000);
  expect(seconds()).toBe(paused);
});

test('an unchanged playlist is sent only once', async () => {
  const { player, told, backend } = await start();
  const songs = told.playlist;
  told.playlistVersion = '5.1';
  const tell = (payload: { playlistVersion?: string }) => {
    const { playlist, ...rest } = told;
    return payload.playlistVersion === told.playlistVersion ? rest : { ...rest, playlist };
  };
  backend.answers['connection:get-bot-info'] = tell;
  await vi.advanceTimersByTimeAsync(1000);
  const shown = player.bot.get()?.playlist;
  expect(shown).toEqual(songs);
  await vi.advanceTimersByTimeAsync(3000);
  expect(player.bot.get()?.playlist).toBe(shown);
  Object.assign(told, { playlist: songs.slice(1), playlistVersion: '5.2' });
  await vi.advanceTimersByTimeAsync(3000);
  expect(player.bot.get()?.playlist).toEqual(songs.slice(1));
});
