import { expect, test } from 'vitest';
import type { TransferProgress } from '../backend/files';
import { pace, summary, Transfers } from './transfers';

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
  // The file arrives at ten bytes a second, then at a hundred.
  for (; now <= 20_000; now += 1000) {
    const done = now <= 10_000 ? now / 100 : 100 + (now - 10_000) / 10;
    transfers.take(progress({ bytesTransferred: done, totalBytes: 2100 }));
  }
  now = 20_000;
  expect(pace(transfers.list.get()[0]!, now)).toEqual({ speed: 100, left: 10 });
  // From now on no more bytes arrive.
  expect(pace(transfers.list.get()[0]!, now + 16_000)!.speed).toBe(20);
});

test('each file is in the list once, whether the answer or the event comes first', async () => {
  const transfers = new Transfers(() => 1);
  const ends: Record<string, (error: Error | null) => void> = {};
  const all = ['a', 'b', 'c'].map((name) =>
    transfers.carryOut(
      { direction: 'upload', name, path: `/${name}` },
      () => new Promise((done, fail) => (ends[name] = (error) => (error ? fail(error) : done(null)))),
    ),
  );
  transfers.take(progress({}));
  expect(shown(transfers)).toEqual(['a running', 'c waiting', 'b waiting']);

  // The backend can report a failed transfer twice: in an event and in its answer to the request. Either can
  // come first, so both orders are tested.
  transfers.take(progress({ status: 'error', words: 'full' }));
  ends.a!(new Error('full'));
  await all[0];
  ends.b!(new Error('full'));
  await all[1];
  transfers.take(progress({ id: 2, name: 'b', path: '/b', status: 'error', words: 'full' }));
  // If the server refuses a file at once, no event reports it, only the answer.
  ends.c!(new Error('no'));
  await all[2];
  expect(shown(transfers)).toEqual(['b error full', 'a error full', 'c error no']);
  transfers.clear();
  expect(shown(transfers)).toEqual([]);
});

test('a transfer that the user has stopped is no failure', () => {
  const transfers = new Transfers(() => 1);
  transfers.take(progress({}));
  transfers.take(progress({ status: 'error', words: 'Cancelled', kind: 'stopped' }));
  expect(shown(transfers)).toEqual([]);
});

test('a failed transfer stays in the list, however many files arrive after it', () => {
  const transfers = new Transfers(() => 1);
  const all = Array.from({ length: 300 }, (_, id) => ({ id, name: `${id}`, path: `/${id}` }));
  for (const each of all) transfers.take(progress({ ...each, status: 'waiting' }));
  for (const each of all)
    transfers.take(progress({ ...each, status: each.id ? 'finished' : 'error', words: 'full' }));
  expect(summary(transfers.list.get(), transfers.passed, 1).failures).toBe(1);
  expect(shown(transfers).at(-1)).toBe('0 error full');
});

test('the total progress includes waiting and finished files', () => {
  const transfers = new Transfers(() => 1);
  const share = () => summary(transfers.list.get(), transfers.passed, 1).share;
  const large = { id: 2, path: '/b', totalBytes: 3000 };
  transfers.take(progress({ status: 'waiting' }));
  transfers.take(progress({ ...large, status: 'waiting' }));
  transfers.take(progress({ bytesTransferred: 800 }));
  expect(share()).toBe(0.2);
  transfers.take(progress({ status: 'finished', bytesTransferred: 1000 }));
  transfers.clear();
  transfers.take(progress({ ...large, bytesTransferred: 1000 }));
  expect(share()).toBe(0.5);
  // When all transfers have ended, the progress of the next ones begins at zero.
  transfers.take(progress({ ...large, status: 'taken' }));
  transfers.take(progress({ id: 3, path: '/c', bytesTransferred: 100 }));
  expect(share()).toBe(0.1);
});
