import { expect, test } from 'vitest';
import { folded, searchFor } from './search';

test.each([
  ['kanal', 'Kanäle', true],
  ['Kanäle', 'kanale', true],
  ['cafe', 'Cafe\u0301 Central', true],
  ['o', 'Tromsø', true],
  ['strasse', 'Hauptstraße', true],
  ['lodz', 'ŁÓDŹ', true],
  ['ISTANBUL', 'İstanbul ılık', true],
  ['central cafe', 'Café Central', true],
  ['cafe bar', 'Café Central', false],
  ['', 'anything', true],
  ['мой', 'мой', true],
  ['мои', 'мой', false],
  ['कि', 'की', false], // in this script the combining mark is the vowel, so it must not be ignored
  ['が', 'か', false],
  ['각', '각', true],
])('a search for "%s" finds "%s": %s', (search, text, isFound) => {
  expect(searchFor(search)(folded(text))).toBe(isFound);
});
