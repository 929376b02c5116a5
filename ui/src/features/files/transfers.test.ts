import { expect, test } from 'vitest';
import type { TransferProgress } from './channels';
import { pace, Transfers } from './transfers';

const progress = (more: Partial<TransferProgress>): TransferProgress => ({
  id: 1,
  connectionId: 'c1',
  direction: 'upload',
  name: 'a',
  path: '/a',
  bytesTransferred: 0,
  totalBytes: 1000,
  percent: 0,
  status: 'running',
  ...more,
});
const shown = (transfers: Transfers) =>
  transfers.list.get().map(({ name, status, error }) => [name, status, error].filter(Boolean).join(' '));

test('speed and time left follow the last seconds', () => {
  let now = 0;
  const transfers = new Transfers(() => now);
  // Ten bytes a second, then a hundred.
  for (; now <= 20_000; now += 1000) {
    const done = now <= 10_000 ? now / 100 : 100 + (now - 10_000) / 10;
    transfers.take(progress({ bytesTransferred: done, totalBytes: 2100 }));
  }
  now = 20_000;
  expect(pace(transfers.list.get()[0]!, now)).toEqual({ speed: 100, left: 10 });
  // It stands still.
  expect(pace(transfers.list.get()[0]!, now + 16_000)!.speed).toBe(20);
});

test('two go at once, the next follows also after a failure, which is told once', async () => {
  const transfers = new Transfers(() => 1);
  const ends: Record<string, { done: (value: null) => void; fail: (error: Error) => void }> = {};
  const all = ['a', 'b', 'c'].map((name) =>
    transfers.carryOut(
      { direction: 'upload', name, path: `/${name}` },
      () => new Promise((done, fail) => (ends[name] = { done, fail })),
    ),
  );
  await Promise.resolve();
  expect(shown(transfers)).toEqual(['c waiting']);

  // What the backend says of it may come before the answer or after it.
  transfers.take(progress({ status: 'error', error: 'full' }));
  ends.a!.fail(new Error('full'));
  await all[0];
  ends.b!.fail(new Error('full'));
  await all[1];
  transfers.take(progress({ id: 2, name: 'b', path: '/b', status: 'error', error: 'full' }));
  expect(shown(transfers)).toEqual(['b error full', 'a error full']);

  // One that the server has not even granted is known only here.
  ends.c!.fail(new Error('no'));
  await all[2];
  expect(shown(transfers)[0]).toBe('c error no');
  transfers.clear();
  expect(shown(transfers)).toEqual([]);
});
