import { afterEach, expect, test, vi } from 'vitest';
import { addSample, curve, mostSamples, poll } from './figures';

afterEach(() => vi.useRealTimers());

test('polling sends one request at a time, and only while the page is visible', async () => {
  vi.useFakeTimers();
  const page = Object.assign(new EventTarget(), { hidden: false });
  vi.stubGlobal('document', page);
  const turn = (hidden: boolean) => {
    page.hidden = hidden;
    page.dispatchEvent(new Event('visibilitychange'));
  };
  let asked = 0;
  const seen: (number | string)[] = [];
  const ask = async () => {
    const question = ++asked;
    await new Promise((done) => setTimeout(done, 3000));
    if (question === 2) throw new Error('too late');
    return question;
  };
  const end = poll(
    ask,
    1000,
    (answer) => seen.push(answer),
    (reason) => seen.push(reason),
  );
  turn(false);
  await vi.advanceTimersByTimeAsync(11_500);
  expect({ asked, seen }).toEqual({ asked: 3, seen: [1, 'too late', 3] });
  turn(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toBe(3);
  turn(false);
  await vi.advanceTimersByTimeAsync(1);
  end();
  await vi.advanceTimersByTimeAsync(60_000);
  expect({ asked, seen: seen.length }).toEqual({ asked: 4, seen: 3 });
});

test('a curve ends at the right, keeps its scale for small values, and has gaps for unknown ones', () => {
  const last = mostSamples - 1;
  expect(curve([], 50)).toBe('');
  expect(curve([25, 50], 50)).toBe(`M${last - 1} 0.5L${last} 0`);
  expect(curve([0, -1, 200, 100], 50)).toBe(`M${last - 3} 1M${last - 1} 0L${last} 0.5`);
  let samples: number[] = [];
  for (let i = 0; i < 100; i++) samples = addSample(samples, i);
  expect(curve(samples, 50)).toMatch(/^M0 /);
});
