import { expect, test, vi } from 'vitest';

test('an unreadable colour gets lighter or darker, but keeps its hue', async () => {
  vi.stubGlobal('CSSStyleSheet', class {});
  const { towardsText } = await import('./colors');
  const [light, dark] = [
    ['#3a4252', '#e8ebf0'],
    ['#c5cbd6', '#15181e'],
  ] as const;
  const parts = (color: string) => [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16));
  for (const wanted of ['#ffff00', '#00ff00']) {
    const [red, green, blue] = parts(towardsText(wanted, ...light));
    expect([red! > 0, blue]).toEqual([wanted === '#ffff00', 0]);
    expect(green).toBeGreaterThan(80);
  }
  const [red, green, blue] = parts(towardsText('#000080', ...dark));
  expect(red).toBe(green);
  expect(blue! - red!).toBeGreaterThan(50);
  expect(towardsText('#ffff00', ...dark)).toBe('#ffff00');
});
