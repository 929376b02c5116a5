import { beforeEach, expect, test, vi } from 'vitest';
import { answersWithin, prefetch, request } from './backend';

let asked: string[];
let answer: () => Promise<unknown>;

beforeEach(() => {
  vi.useFakeTimers();
  asked = [];
  answer = () => Promise.resolve(asked.length);
  const ipc = (channel: string, payload: unknown) => {
    asked.push(channel + JSON.stringify(payload));
    return answer();
  };
  vi.stubGlobal('window', { kq: { ipc } });
});

test('a request sent ahead answers the first equal request, but only for a short time', async () => {
  prefetch('connection:get-server-info', { connectionId: 'a' });
  expect(await request('connection:get-server-info', { connectionId: 'b' })).toBe(2);
  expect(await request('connection:get-server-info', { connectionId: 'a' })).toBe(1);
  expect(await request('connection:get-server-info', { connectionId: 'a' })).toBe(3);

  prefetch('app:get-autostart');
  vi.advanceTimersByTime(1001);
  expect(await request('app:get-autostart')).toBe(5);
});

test('an equal request gets the error of a request that was sent ahead', async () => {
  answer = () => Promise.reject(new Error('not connected'));
  prefetch('app:get-autostart');
  await expect(request('app:get-autostart')).rejects.toThrow('not connected');
});

test('a window waits for requests that follow from answers, but not for a silent server', async () => {
  const done: string[] = [];
  void request('app:get-autostart').then(() =>
    request('connection:get-quit-message').then(() => done.push('both')),
  );
  await answersWithin(40);
  expect(done).toEqual(['both']);

  answer = () => new Promise(() => {});
  void request('app:get-autostart');
  const waiting = answersWithin(40).then(() => done.push('late'));
  await vi.advanceTimersByTimeAsync(39);
  expect(done).toEqual(['both']);
  await vi.advanceTimersByTimeAsync(1);
  await waiting;
  expect(done).toEqual(['both', 'late']);
});
