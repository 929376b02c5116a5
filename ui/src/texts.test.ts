import { execFileSync } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import de from '../../locales/de.json';
import { fillPlaceholders, formatDate, loadLanguage, t, translateFailure } from './texts';

const locales = import.meta.glob<Record<string, string>>('../../locales/*.json', {
  import: 'default',
  eager: true,
});

const placeholders = (text: string) => (text.match(/\{[^}]+\}/g) ?? []).sort();

test.each(Object.entries(locales))('%s holds the same texts and placeholders as German', (_, texts) => {
  expect(Object.keys(texts)).toEqual(Object.keys(de));
  for (const [key, text] of Object.entries<string>(de))
    expect(placeholders(texts[key]!), key).toEqual(placeholders(text));
});

test.each([
  ['Hallo {name}!', 'Hallo Ana!'],
  ['{ name} {} {a-b} {other}', '{ name} {} {a-b} {other}'],
  ['{{name}}', '{Ana}'],
])('placeholders of %s', (text, filled) => {
  expect(fillPlaceholders(text, { name: 'Ana' })).toBe(filled);
});

test('names and figures keep their direction among words from right to left', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('fa');
  expect(t('transfers.of', { done: '4.9 MB', total: 7 })).toBe('\u20684.9 MB\u2069 از \u20687\u2069');
  await loadLanguage('en');
  expect(t('transfers.of', { done: '4.9 MB', total: 7 })).toBe('4.9 MB of 7');
});

test.each([
  ['en', 'Nicht verbunden', 'Not connected'],
  ['en', 'Mikrofon fehlgeschlagen: Gerät nicht gefunden', 'The microphone failed: device not found'],
  [
    'en',
    'Connection failed: Server-Nickname „$&“ nicht gefunden',
    'Connection failed: No server is called “$&”',
  ],
  ['en', 'Bob: invalid clientID', 'Bob: This person is no longer here'],
  ['de', 'Fehlgeschlagen: invalid parameter size', 'Fehlgeschlagen: Der Text ist zu lang oder zu kurz'],
  ['de', 'words of a server of its own', 'words of a server of its own'],
])('in "%s" the failure "%s"', async (language, failure, shown) => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage(language);
  expect(translateFailure(failure)).toBe(shown);
});

test('failures are worded as the backend words them', () => {
  const backend = execFileSync('grep', ['-rho', '".*"', '../src'], { encoding: 'utf8' });
  const wordings = Object.entries(de).flatMap(([key, text]) =>
    key.startsWith('failure.') ? text.split('{name}') : [],
  );
  expect(wordings.filter((part) => !backend.includes(part))).toEqual([]);
});

test('a server may name a time that no calendar has', () => {
  for (const at of [9.2e18, -9.2e18, NaN]) expect(formatDate(at, 'moment')).toBe('–');
});
