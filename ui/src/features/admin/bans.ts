import { isolated, t } from '../../texts';
import type { Ban, BanForm, BanKind } from './channels';

// In the order in which they were banned once; by now the identity comes first.
export const kinds: BanKind[] = ['ip', 'hwid', 'name', 'uid'];
const kindsNow: BanKind[] = ['uid', 'ip', 'hwid', 'name'];

// What one banning made: the server has an entry for each thing by which it knows somebody.
export interface Banning {
  id: string;
  bans: Ban[];
}

const madeTogether = 5; // seconds, at most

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
    const isOneMore = last && isAlike(ban, last); // perhaps of the next person, when several were banned at once
    if (!isOneMore) order = ban.uid ? kindsNow : kinds;
    if (isOneMore && rank(ban) > rank(last)) all.at(-1)!.bans.push(ban);
    else all.push({ id: String(ban.banId), bans: [ban] });
  }
  return all;
}

// A rule that means just one name reads like that name.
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

// 0 = never.
export const endOf = ({ created = 0, durationSeconds }: Ban): number =>
  durationSeconds ? created + durationSeconds : 0;

// What is left of it, in whole minutes, hours or days: servers know only new bans, and one that is mended must not last
// longer for it. Where it is over by our clock, that clock is wrong.
export function timeLeft(ban: Ban, now = Date.now() / 1000): number {
  const left = endOf(ban) - now;
  if (left <= 0) return ban.durationSeconds;
  const unit = [86_400, 3600].find((each) => left > 48 * each) ?? 60;
  return Math.min(Math.ceil(left / unit) * unit, ban.durationSeconds);
}
