import { errorText } from '../backend/backend';

// Polls values that change by themselves, one request at a time, and only while the page is visible. The
// returned function stops the polling.
export function poll<T>(
  ask: () => Promise<T>,
  pause: number,
  take: (answer: T) => void,
  fail: (reason: string) => void,
): () => void {
  let next: ReturnType<typeof setTimeout> | undefined;
  let isAsking = false;
  let isOver = false;
  async function look(): Promise<void> {
    clearTimeout(next);
    if (isAsking || isOver || document.hidden) return;
    isAsking = true;
    try {
      const answer = await ask();
      if (!isOver) take(answer);
    } catch (error) {
      if (!isOver) fail(errorText(error));
    }
    isAsking = false;
    next = setTimeout(() => void look(), pause);
  }
  const onVisible = () => void look();
  document.addEventListener('visibilitychange', onVisible);
  void look();
  return () => {
    isOver = true;
    clearTimeout(next);
    document.removeEventListener('visibilitychange', onVisible);
  };
}

export const mostSamples = 60;
export const addSample = (samples: number[], value: number): number[] =>
  [...samples, value].slice(-mostSamples);

// Returns an SVG path that shows the samples as a curve. The picture is 59 units wide and 1 unit high, and
// the newest sample is at its right edge. Its top edge stands for the highest sample, or for `least` if all
// samples are lower. Samples below 0 are unknown and leave a gap.
export function curve(samples: number[], least: number): string {
  const top = Math.max(least, ...samples);
  const start = mostSamples - samples.length;
  return samples
    .map((value, i) => {
      if (value < 0) return '';
      const joins = i > 0 && samples[i - 1]! >= 0;
      return `${joins ? 'L' : 'M'}${start + i} ${Number((1 - value / top).toFixed(3))}`;
    })
    .join('');
}
