import { expect, test } from 'vitest';
import de from '../../locales/de.json';
import en from '../../locales/en.json';
import { fillPlaceholders } from './texts';

const placeholders = (text: string) => (text.match(/\{[^}]+\}/g) ?? []).sort();

test('German and English hold the same texts with the same placeholders', () => {
  expect(Object.keys(en)).toEqual(Object.keys(de));
  for (const [key, text] of Object.entries<string>(de)) {
    expect(placeholders((en as Record<string, string>)[key]!), key).toEqual(placeholders(text));
  }
});

test.each([
  ['Hallo {name}!', 'Hallo Ana!'],
  ['{ name} {} {a-b} {other}', '{ name} {} {a-b} {other}'],
  ['{{name}}', '{Ana}'],
])('placeholders of %s', (text, filled) => {
  expect(fillPlaceholders(text, { name: 'Ana' })).toBe(filled);
});
