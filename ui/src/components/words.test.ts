import { beforeAll, expect, test } from 'vitest';
import { loadLanguage, percent } from '../texts';
import { formatBytes, codecText, shortVersion, shownName, formatDuration, timeUnit, uptime } from './words';

beforeAll(async () => {
  Object.assign(globalThis, { document: { documentElement: {} } });
  await loadLanguage('en');
});

test('German texts of the backend are shown in the language of the pages', () => {
  expect(uptime('Unbekannt')).toBe('');
  expect(uptime('0 Tage 0 Stunden 3 Minuten 5 Sekunden')).toBe('3 mins');
  expect(codecText('Opus Voice (Qualität 6)')).toBe('Opus Voice, level 6');
  expect(shortVersion('3.6.2 [Build: 1690193193]')).toBe('3.6.2');
  expect(shortVersion('Unbekannt')).toBe('');
});

test('a person whose name is invisible gets a visible one', () => {
  for (const name of ['\u3164', ' \u200b\u00ad', '\u2800\u0301']) expect(shownName(name)).toBe('(no name)');
  for (const name of ['.', 'か', '👋']) expect(shownName(name)).toBe(name);
});

test('numbers are short, and unknown ones are shown as a dash', () => {
  expect([-1, 0, 999, 1234, 999_960, 48_300_000].map((count) => formatBytes(count))).toEqual([
    '–',
    '0 bytes',
    '999 bytes',
    '1.2 kB',
    '1.0 MB',
    '48.3 MB',
  ]);
  expect(formatBytes(5300, true)).toBe('5.3 kB/s');
  expect([percent(0), percent(-1)]).toEqual(['0%', '–']);
});

test.each([
  ['de', '12 Tage 4 Std.', ['0 Min. 59 Sek.', '25 Std. 1 Min.', '2 Tage 7 Std.'], 'Tag'],
  ['ru', '12 дней 4 ч', ['0 мин 59 с', '25 ч 1 мин', '2 дня 7 ч'], 'день'],
])('durations have the plural forms of the language: %s', async (language, up, spans, one) => {
  await loadLanguage(language);
  expect(uptime('12 Tage 4 Stunden 17 Minuten 5 Sekunden')).toBe(up);
  expect([59_999, 90_061_000, 200_000_000].map(formatDuration)).toEqual(spans);
  expect(timeUnit(1, 'day')).toBe(one);
});
