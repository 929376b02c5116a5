import { errorText } from '../backend/backend';

// For figures that change by themselves: asks again and again while the page is in sight, one question at a time.
// The function that it returns ends this.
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

// The line through the samples in a field of 59 by 1 with the newest at its right end, as the points of an SVG path.
// It reaches the top at `least` or at the highest sample; what is unknown (below 0) leaves a gap.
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
