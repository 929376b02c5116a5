import { execFileSync } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import de from '../../locales/de.json';
import plain from '../../locales/plain/de.json';
import { fillPlaceholders, formatDate, formatNumber, formatShortDate, loadLanguage, say, t } from './texts';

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

test('the plain texts for users have the same placeholders as those for other programs', async () => {
  for (const [key, text] of Object.entries(plain))
    expect(placeholders(text), key).toEqual(placeholders(de[key as keyof typeof de]));
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('de');
  expect(t('failure.noServer')).toBe('Du bist mit keinem Server verbunden');
});

test.each([
  ['Hallo {name}!', 'Hallo Ana!'],
  ['{ name} {} {a-b} {other}', '{ name} {} {a-b} {other}'],
  ['{{name}}', '{Ana}'],
])('placeholders of %s', (text, filled) => {
  expect(fillPlaceholders(text, { name: 'Ana' })).toBe(filled);
});

test('names and numbers keep their direction in right-to-left text', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('fa');
  expect(t('transfers.of', { done: '4.9 MB', total: 7 })).toBe('\u20684.9 MB\u2069 از \u20687\u2069');
  await loadLanguage('en');
  expect(t('transfers.of', { done: '4.9 MB', total: 7 })).toBe('4.9 MB of 7');
  // In right-to-left text, a symbol before a Latin word would be displayed after it. An invisible mark
  // (U+200E) before the symbol prevents that.
  for (const [key, text] of Object.entries(locales['../../locales/fa.json']!))
    expect(text, key).not.toMatch(/(^|[\s«(])[-.^~$@#+/][a-z\d]/i);
});

test("messages of the backend are in the user's language, even an error within an error", async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('en');
  const reason = { key: 'failure.deviceMissing', values: {} } as const;
  expect(say({ key: 'failure.microphone', values: { reason } })).toBe(
    'The microphone failed: device not found',
  );
  expect(say('words of a server of its own')).toBe('words of a server of its own');
});

test('the end of a long ban is shown in days, hours or minutes, not in seconds', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('en');
  const said = (seconds: number) => say(`ban expires in ${seconds} seconds`);
  expect([said(86388), said(7100), said(604_800), said(240)]).toEqual([
    'ban expires in 1 day',
    'ban expires in 2 hours',
    'ban expires in 7 days',
    'ban expires in 4 minutes',
  ]);
  expect(said(30)).toBe('ban expires in 30 seconds');
  // The number is too large for any date, so the text stays as it is.
  const endless = `ban expires in ${'9'.repeat(400)} seconds`;
  expect(say(endless)).toBe(endless);
  await loadLanguage('de');
  expect(said(7100)).toBe('der Bann endet in 2 Stunden');
});

// The backend's C++ code contains the keys of error messages. Its compiler cannot check whether the
// translations exist, so this test does.
test('every error of the backend has a text, and every such text is used', () => {
  const files = execFileSync('grep', ['-rhoE', '(starts_with.)?"(failure|refusal)\\.[A-Za-z]+"', '../src'], {
    encoding: 'utf8',
  });
  const sent = new Set(
    files
      .trim()
      .split('\n')
      .filter((key) => key.startsWith('"')) // not the beginning of several keys
      .map((key) => key.slice(1, -1)),
  );
  const known = Object.keys(de).filter((key) => /^(failure|refusal)\./.test(key));
  expect([...sent].sort()).toEqual(known);
});

test('numbers are written as in the country of the language', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('pt');
  expect(formatNumber(12345.6, {})).toBe('12\u00a0345,6'); // "12.345,6" in Brazil
});

test('a time that no calendar has is shown as a dash', () => {
  for (const at of [9.2e18, -9.2e18, NaN]) expect(formatDate(at, 'moment')).toBe('–');
});

test('times follow the computer into another time zone', () => {
  const shown = ['Europe/Berlin', 'Asia/Tokyo'].map((zone) => {
    vi.stubEnv('TZ', zone);
    return formatDate(Date.UTC(2026, 0, 5, 12), 'time');
  });
  vi.unstubAllEnvs();
  expect(shown).toEqual(['13:00', '21:00']);
});

test('short dates have no day if they are today, and no year if they are this year', async () => {
  vi.stubGlobal('document', { documentElement: {} });
  await loadLanguage('de');
  vi.useFakeTimers({ now: new Date(2027, 0, 1, 9) });
  const shown = [new Date(2027, 0, 1, 8, 5), new Date(2027, 1, 2, 8, 5), new Date(2026, 11, 31, 23, 59)];
  expect(shown.map(Number).map(formatShortDate)).toEqual(['08:05', '02.02., 08:05', '31.12.26, 23:59']);
  vi.useRealTimers();
});
