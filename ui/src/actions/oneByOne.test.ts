import { expect, test, vi } from 'vitest';
import { isAtWork, oneByOne } from './oneByOne';

vi.stubGlobal('window', { kq: { closeBy() {}, ipc: async () => null } });

test('a refusal does not stop the rest, and only items that are left are tried again', async () => {
  const tried: string[] = [];
  let refused = 'bo';
  const all = oneByOne(
    ['ana', 'bo', 'cem'],
    (name) => name.toUpperCase(),
    async (name) => {
      tried.push(name);
      expect(isAtWork()).toBe(true);
      if (name === refused) throw new Error('not you');
    },
  );
  await expect(all()).rejects.toThrow('BO: not you');
  expect(isAtWork()).toBe(false);
  refused = '';
  await all();
  expect(tried).toEqual(['ana', 'bo', 'cem', 'bo']);
});

test('two hundred deleted files are no flood of requests', async () => {
  vi.useFakeTimers();
  const work = vi.fn(async () => {});
  const files = Array.from({ length: 200 }, String);
  const all = oneByOne(files, String, work)();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(work.mock.calls.length).toBeLessThanOrEqual(30);
  await vi.advanceTimersByTimeAsync(20_000);
  await all;
  expect(work).toHaveBeenCalledTimes(200);
  vi.useRealTimers();
});
