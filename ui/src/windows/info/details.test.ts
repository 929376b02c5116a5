import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PlayedBackend } from '../../../dev/played';
import { playBackend } from '../../../dev/playedBackend';
import type { Details } from './details';

let backend: PlayedBackend;
let hasFocus: boolean;
const asked = () => backend.calls.filter(({ channel }) => /(select|refresh)/.test(channel));
const questions = () =>
  asked().map(({ channel, payload }) => [channel.split(':')[1], ...Object.values(payload as object)]);

beforeEach(async () => {
  vi.resetModules();
  vi.useFakeTimers();
  backend = playBackend();
  hasFocus = true;
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => hasFocus });
});
afterEach(() => vi.useRealTimers());

async function start() {
  const [{ Server }, { follow }] = await Promise.all([import('../../stores/servers'), import('./details')]);
  const server = new Server('c1', 'harbour.example', 'connected');
  const shown: Details[] = [];
  return { server, shown, show: (id: string) => follow(server, id, (details) => shown.push(details)) };
}

test('known details are shown at once, those of the server a little later, and changes as they arrive', async () => {
  const { shown, show } = await start();
  const end = show('u-2');
  await vi.advanceTimersByTimeAsync(1);
  expect(shown).toMatchObject([{ id: 'u-2', user: { nickname: 'Jonas Weidenfeller', ping: null } }]);
  await vi.advanceTimersByTimeAsync(300);
  expect(shown[1]).toMatchObject({ id: 'u-2', user: { ping: 46 } });
  const change = (id: string, connectionId = 'c1') =>
    backend.emit('connection:on-user-info-changed', {
      connectionId,
      userInfo: { ...shown[1]!.user!, id, nickname: 'Jo' },
    });
  change('u-3');
  change('u-2', 'c2');
  expect(shown).toHaveLength(2);
  change('u-2');
  expect(shown[2]).toMatchObject({ user: { nickname: 'Jo' } });
  end();
  change('u-2');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown).toHaveLength(3);
});

test('the server is asked only about a node that stays selected, and not while another window has the focus', async () => {
  const { show } = await start();
  for (const id of ['u-2', 'u-3', 'ch-4']) {
    const end = show(id);
    await vi.advanceTimersByTimeAsync(100);
    end();
  }
  expect(questions().filter(([channel]) => channel !== 'select-node')).toEqual([]);
  show('u-5');
  await vi.advanceTimersByTimeAsync(31_000);
  hasFocus = false;
  await vi.advanceTimersByTimeAsync(300_000);
  expect(questions().slice(3)).toEqual([
    ['select-node', 'c1', 'u-5'],
    ['refresh-user-info', 'c1', 'u-5'],
    ['refresh-user-info', 'c1', 'u-5'],
  ]);
});

test('after a new login the details are requested again', async () => {
  const { server, show } = await start();
  show('ch-2');
  await vi.advanceTimersByTimeAsync(300);
  server.status.change({ state: 'reconnecting' });
  server.status.change({ state: 'connected' });
  await vi.advanceTimersByTimeAsync(300);
  const once = [
    ['select-node', 'c1', 'ch-2'],
    ['refresh-channel-info', 'c1', 'ch-2'],
  ];
  expect(questions()).toEqual([...once, ...once]);
});
