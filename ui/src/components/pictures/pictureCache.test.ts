import { beforeEach, expect, test, vi } from 'vitest';
import { PictureCache } from './pictureCache';

// A mock server that answers when the test says so.
function server() {
  const asked: string[] = [];
  const answers: ((url: string | null) => void)[] = [];
  const fetch = (name: string) => () => {
    asked.push(name);
    return new Promise<string | null>((answer) => answers.push(answer));
  };
  const answer = async (url: string | null) => {
    answers.shift()!(url);
    await vi.advanceTimersByTimeAsync(0);
  };
  return { asked, fetch, answer };
}

beforeEach(() => void vi.useFakeTimers());

test('the picture that came into sight last is requested first, and none that is out of sight', async () => {
  const { asked, fetch, answer } = server();
  const cache = new PictureCache(1);
  const leave = ['a', 'b', 'c', 'd'].map((name) => cache.seek(name, fetch(name)));
  leave[2]!();
  cache.seek('d', fetch('d'));
  for (const url of ['A', 'D', 'B']) await answer(url);
  expect(asked).toEqual(['a', 'd', 'b']);
  expect(['a', 'b', 'c', 'd'].map(cache.url)).toEqual(['A', 'B', null, 'D']);
});

test('a picture that changes while it is loading is requested again, and the old one is never shown', async () => {
  const { asked, fetch, answer } = server();
  const cache = new PictureCache(2);
  const shown: (string | null)[] = [];
  cache.watch('a', () => shown.push(cache.url('a')));
  cache.seek('a', fetch('a'));
  cache.renew((key) => key === 'a');
  await answer('old');
  await answer('new');
  expect(asked).toHaveLength(2);
  expect(shown).toEqual(['new']);
});

test('after a failure the next request waits for longer and longer, unless the picture may have changed', async () => {
  const { asked, fetch, answer } = server();
  const cache = new PictureCache(2);
  cache.seek('a', fetch('a'));
  await answer(null);
  cache.seek('a', fetch('a'));
  await vi.advanceTimersByTimeAsync(9_000);
  expect(asked).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1_000);
  await answer(null);
  await vi.advanceTimersByTimeAsync(19_000);
  expect(asked).toHaveLength(2);
  cache.renew((_, url) => !url);
  await answer('A');
  await vi.advanceTimersByTimeAsync(600_000);
  expect([cache.url('a'), asked.length]).toEqual(['A', 3]);
});

test('a full cache drops the pictures that nobody looks at', async () => {
  const { fetch, answer } = server();
  const cache = new PictureCache(1, 2_000);
  const big = 'x'.repeat(700);
  cache.watch('kept', () => {});
  for (const name of ['kept', 'old', 'new']) {
    const leave = cache.seek(name, fetch(name));
    await answer(big);
    leave();
  }
  expect(['kept', 'old', 'new'].map((name) => cache.url(name) !== null)).toEqual([true, false, true]);
});
