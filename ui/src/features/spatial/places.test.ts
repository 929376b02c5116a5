import { expect, test } from 'vitest';
import { seenFrom } from './places';

test.each([
  ['ahead', 0, { x: 0, z: 11 }, [0, 0.5]],
  ['to the right', 0, { x: 11, z: 0 }, [0.5, 0]],
  ['ahead after a turn to the right', 90, { x: 11, z: 0 }, [0, 0.5]],
  ['to the left after a turn to the right', 90, { x: 0, z: 11 }, [-0.5, 0]],
  ['at the edge', 0, { x: 200, z: -100 }, [1, -0.5]],
])('a person is shown %s', (_, yawDeg, them, expected) => {
  const { right, ahead } = seenFrom({ x: 0, z: 0, yawDeg }, them);
  expect(right).toBeCloseTo(expected[0]!);
  expect(ahead).toBeCloseTo(expected[1]!);
});
