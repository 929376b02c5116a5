import { expect, test } from 'vitest';
import { firstOnArrival, shiftAbove, shiftAt } from './rowShifts';

const rows = (ids: string) => [...ids].map((id) => ({ id, depth: 0 }));

test.each([
  ['somebody comes above', 'abcdef', 'axbcdef', 3, 1],
  ['two leave above', 'abcdef', 'cdef', 3, -2],
  ['the first in sight leaves, and one above', 'abcdef', 'bcef', 3, -2],
  ['the first in sight goes to another channel', 'abcdefgh', 'abcefgdh', 3, -1],
  ['two friends go to another channel', 'abcdefghijk', 'abefghijkcd', 2, -2],
  ['what is below does not count', 'abcdef', 'abcdxyef', 2, 0],
  ['nor does what is out of sight', 'abcdefghijklmno', 'abcdefghxijklmno', 2, 0],
  ['nobody is left', 'abc', 'xyz', 1, 0],
])('the visible rows have moved this far: %s', (_, before, now, first, shift) => {
  expect(shiftAbove(rows(before), rows(now), first, first + 6)).toBe(shift);
});

test.each([
  ['somebody comes above it, more below', 'abcdef', 'axbcydzef', 1],
  ['it leaves', 'abcdef', 'abdef', null],
  ['it goes far away', 'abcdefghijk', 'abdefghijkc', null],
])('the row under the pointer has moved this far: %s', (_, before, now, shift) => {
  expect(shiftAt(rows(before), rows(now), 2, 0)).toBe(shift);
});

test.each([
  ['everything down to the own row fits', 'axbc', 4, 'a'],
  ['it does not fit', 'axbyc', 4, 'y'],
  ['the own channel is folded', 'axby', 2, 'a'],
])('a user who has just connected sees their channel: %s', (_, ids, room, first) => {
  expect(ids[firstOnArrival(rows(ids), { id: 'c', parentId: 'y' }, room)]).toBe(first);
});
