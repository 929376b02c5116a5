import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { keepFrameRate } from './overload';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('text gets its full frame rate back after a game, and attempts become rarer if they do not help', async () => {
  let reason = 'none';
  const track = { contentHint: 'text' };
  const stop = keepFrameRate({
    track,
    getStats: async () =>
      new Map([
        ['1', {}],
        ['2', { qualityLimitationReason: reason }],
      ]),
  } as unknown as RTCRtpSender);
  const tries = async (seconds: number) => {
    const found: number[] = [];
    for (let second = 1, before = track.contentHint; second <= seconds; second++) {
      await vi.advanceTimersByTimeAsync(1000);
      if (before === 'text' && track.contentHint === 'motion') found.push(second);
      before = track.contentHint;
    }
    return found;
  };

  expect(await tries(60)).toEqual([]);
  reason = 'cpu';
  expect(await tries(120)).toEqual([10, 35, 80]);
  expect(track.contentHint).toBe('text');
  reason = 'none';
  await tries(120);
  reason = 'cpu';
  expect(await tries(20)).toEqual([10]);
  stop();
  expect(await tries(120)).toEqual([]);
});

test('a track that is marked as a film is left alone', async () => {
  const getStats = vi.fn();
  const stop = keepFrameRate({ track: { contentHint: 'motion' }, getStats } as unknown as RTCRtpSender);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getStats).not.toHaveBeenCalled();
  stop();
});
