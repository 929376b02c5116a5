import { expect, test } from 'vitest';
import { judgeLevels } from './judgeLevels';

test('a voice that only just reaches the threshold does not count as heard well', () => {
  // Passes one level a second to `judgeLevels`, and returns all results.
  const judged = (line: number | undefined, ...levels: number[]) => {
    const judge = judgeLevels(line);
    return levels.map((level, second) => judge(level, 1000 * second)).join(' ');
  };
  expect(judged(50, 40, 55, 60, 64, 40, 40, 40)).toBe(
    'nothing nothing nothing nothing nothing hardly hardly',
  );
  expect(judged(50, 55, 40, 40, 40, 55, 66, 40)).toBe('nothing nothing nothing nothing hardly well well');
  expect(judged(50, 66, 55, 55, 55, 55)).toBe('well well well well well');
  expect(judged(50, 40, 49, 49, 49, 49)).toBe('nothing nothing nothing nothing nothing');
  expect(judged(undefined, 10, 13)).toBe('nothing well');
});
