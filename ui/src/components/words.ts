import { formatNumber, locale, t, type TextKey } from '../texts';
import type { ChannelInfo } from '../backend/info';

// The backend sends some texts in German, whatever language the user has chosen.

const channelKinds: Record<string, TextKey> = {
  Standard: 'info.defaultChannel',
  'Semi-Permanent': 'info.semiPermanent',
  Temporär: 'info.temporary',
};
// Texts for the special properties of a channel, such as "temporary". An ordinary permanent channel has none.
export const channelKind = ({ properties }: ChannelInfo): string[] =>
  properties.flatMap((each) => (channelKinds[each] ? [t(channelKinds[each])] : []));

export function codecText(codec: string): string {
  const [, name, quality] = /^(.*) \(Qualität (-?\d+)\)$/.exec(codec) ?? [];
  return name && quality ? t('info.codecQuality', { name, quality }) : codec;
}

type TimeUnit = 'second' | 'minute' | 'hour' | 'day' | 'week';

// A duration with the right plural form in each language: "1 day", "5 дней".
export const timeText = (count: number, unit: TimeUnit, unitDisplay: 'short' | 'long' = 'short'): string =>
  formatNumber(count, { style: 'unit', unit, unitDisplay, maximumFractionDigits: 0 });

// The name of a time unit without the number, such as "days". It is shown beside a number field.
export const timeUnit = (count: number, unit: TimeUnit): string => unitName(count, unit, 'long');

export const unitName = (count: number, unit: string, unitDisplay: 'short' | 'long'): string =>
  new Intl.NumberFormat(locale(), { style: 'unit', unit, unitDisplay })
    .formatToParts(count)
    .filter(({ type }) => type === 'unit')
    .map(({ value }) => value)
    .join(' ');

const daysAndHours = (minutes: number): string =>
  minutes < 60
    ? timeText(minutes, 'minute')
    : minutes < 2 * 1440
      ? `${timeText(Math.floor(minutes / 60), 'hour')} ${timeText(minutes % 60, 'minute')}`
      : `${timeText(Math.floor(minutes / 1440), 'day', 'long')} ${timeText(Math.floor(minutes / 60) % 24, 'hour')}`;

// Translates a German duration from the backend. `text` contains the days, hours, minutes and seconds in this
// order.
export function uptime(text: string): string {
  const [days = 0, hours = 0, minutes = 0] = (text.match(/\d+/g) ?? []).map(Number);
  return /\d/.test(text) ? daysAndHours((days * 24 + hours) * 60 + minutes) : '';
}

export function formatDuration(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1000);
  const minutes = Math.floor(seconds / 60);
  return minutes < 60
    ? `${timeText(minutes, 'minute')} ${timeText(seconds % 60, 'second')}`
    : daysAndHours(minutes);
}

export const knownOrEmpty = (text: string): string => (text === 'Unbekannt' ? '' : text);

export const countryName = (code: string): string =>
  /^[A-Z]{2}$/.test(code) ? (new Intl.DisplayNames(locale(), { type: 'region' }).of(code) ?? code) : code;

// Shortens a version: "3.6.2 [Build: 1690193193]" becomes "3.6.2".
export const shortVersion = (version: string): string => knownOrEmpty(version).replace(/\s*\[.*\]$/, '');

const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'];

// Formats a number of bytes. If `count` is below 0, the number is unknown.
export function formatBytes(count: number, perSecond = false): string {
  if (count < 0) return '–';
  let step = 0;
  for (; count >= 999.95 && step < units.length - 1; step++) count /= 1000;
  const digits = step === 0 || count >= 99.95 ? 0 : 1;
  return formatNumber(count, {
    style: 'unit',
    unit: units[step] + (perSecond ? '-per-second' : ''),
    // For bytes the long form is used, because the browser's short form is wrong: "0 byte".
    unitDisplay: step === 0 && !perSecond ? 'long' : 'short',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
}
export const formatWhole = (count: number): string =>
  count < 0 ? '–' : formatNumber(count, { maximumFractionDigits: 0 });
export const formatMilliseconds = (time: number): string =>
  time < 0 ? '–' : formatNumber(time, { style: 'unit', unit: 'millisecond', maximumFractionDigits: 0 });

// Some names consist only of invisible characters. The pages show a text instead of such a name, so that
// there is something to read and to click.
export const shownName = (name: string): string =>
  /^[\s\u2800\p{M}\p{Default_Ignorable_Code_Point}]*$/u.test(name) ? t('tree.nameless') : name;
