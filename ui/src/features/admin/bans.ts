import { isolated, t } from '../../texts';
import type { Ban, BanForm, BanKind } from './channels';

// The order in which the bans of one person were created in the past. Today the identity comes first, see
// `kindsNow`.
export const kinds: BanKind[] = ['ip', 'hwid', 'name', 'uid'];
const kindsNow: BanKind[] = ['uid', 'ip', 'hwid', 'name'];

// The bans that were created together for one person: the server has one for each way to recognize somebody.
export interface Banning {
  id: string;
  bans: Ban[];
}

const madeTogether = 5; // the bans of one person are at most so many seconds apart

const isAlike = (ban: Ban, last: Ban): boolean =>
  ban.reason === last.reason &&
  ban.durationSeconds === last.durationSeconds &&
  ban.invokerUid === last.invokerUid &&
  Boolean(ban.created && last.created) &&
  Math.abs(ban.created! - last.created!) <= madeTogether;

export function bannings(bans: Ban[]): Banning[] {
  const all: Banning[] = [];
  let order = kinds;
  const rank = (ban: Ban) => Math.max(...order.map((kind, i) => (ban[kind] ? i : -1)));
  for (const ban of [...bans].sort((a, b) => a.banId - b.banId)) {
    const last = all.at(-1)?.bans.at(-1);
    // A similar ban may also belong to the next person, if several were banned at once.
    const isOneMore = last && isAlike(ban, last);
    if (!isOneMore) order = ban.uid ? kindsNow : kinds;
    if (isOneMore && rank(ban) > rank(last)) all.at(-1)!.bans.push(ban);
    else all.push({ id: String(ban.banId), bans: [ban] });
  }
  return all;
}

// A pattern as the user reads it: if it matches only one name, it is shown as that name.
export function patternText(pattern: string): string {
  const [, inside] = /^\^((?:[^\\^$.|?*+()[\]{}]|\\.)*)\$$/su.exec(pattern) ?? [];
  return inside === undefined ? pattern : inside.replace(/\\(.)/gsu, '$1');
}

const valueText = (kind: BanKind, value: string) => (kind === 'name' ? patternText(value) : value);

export const kindText = (kind: BanKind): string => t(`ban.${kind}`);

export const banFacts = ({ bans }: { bans: BanForm[] }): [string, string][] =>
  [...kinds]
    .reverse()
    .flatMap((kind) =>
      bans.flatMap((ban): [string, string][] =>
        ban[kind] ? [[kindText(kind), valueText(kind, ban[kind])]] : [],
      ),
    );

export const banText = (banning: { bans: BanForm[] }): string =>
  banFacts(banning)
    .map(([label, value]) => `${label} ${isolated(value)}`)
    .join(' · ');

// When a ban ends, in seconds since 1970; 0 = never.
export const endOf = ({ created = 0, durationSeconds }: Ban): number =>
  durationSeconds ? created + durationSeconds : 0;

// How long a ban still lasts, in whole minutes, hours or days. Servers cannot change a ban, only create a new
// one, and an edited ban must not last longer than before. If our clock says that the ban is over, the clock
// must be wrong.
export function timeLeft(ban: Ban, now = Date.now() / 1000): number {
  const left = endOf(ban) - now;
  if (left <= 0) return ban.durationSeconds;
  const unit = [86_400, 3600].find((each) => left > 48 * each) ?? 60;
  return Math.min(Math.ceil(left / unit) * unit, ban.durationSeconds);
}
