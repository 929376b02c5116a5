import { expect, test } from 'vitest';
import { placeAfter, rowNamed } from './useRows';

const names = ['Lobby', 'Aylin', 'Mira', 'Spiele', 'Schach', 'Vortrag', 'Jonas'];
const at = (name: string) => names.indexOf(name);

test.each([
  ['one letter goes on from the row', 'Mira', 's', 'Spiele'],
  ['one more letter', 'Spiele', 'sc', 'Schach'],
  ['what fits already stays', 'Schach', 'sch', 'Schach'],
  ['the same letter again goes on', 'Spiele', 's', 'Schach'],
  ['the same letter in haste, too', 'Spiele', 'ss', 'Schach'],
  ['after the last row comes the first', 'Vortrag', 'AY', 'Aylin'],
  ['nobody is called so', 'Mira', 'xyz', undefined],
])('typed letters find a row by its name: %s', (_, from, typed, to) => {
  expect(names[rowNamed(names, at(from), typed)]).toBe(to);
});

test.each([
  ['the next one has it', 'abCde', 'abde', 'd'],
  ['others come and go above at the same time', 'abCde', 'xyzbde', 'd'],
  ['several go with it', 'abCde', 'abe', 'e'],
  ['it was the last one', 'abcD', 'abc', 'c'],
  ['all are others now', 'abC', 'xyz', 'x'],
])('another row takes the focus when the focused one disappears: %s', (_, before, now, next) => {
  const rows = (text: string) => [...text];
  const place = before.search(/[A-Z]/);
  expect(now[placeAfter(rows(before), rows(now), place, (row) => row)]).toBe(next);
});
