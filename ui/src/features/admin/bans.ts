import { isolated, t } from '../../texts';
import type { Ban, BanForm, BanKind } from './channels';

// Banning one person creates several bans. Older versions created them in the order of `kinds`, and new bans
// are created in the order of `kindsNow`. The order shows which bans belong together.
export const kinds: BanKind[] = ['ip', 'hwid', 'name', 'uid'];
const kindsNow: BanKind[] = ['uid', 'ip', 'hwid', 'name'];

// All bans that were created together for one person: by identity, address, device and name.
export interface BanGroup {
  id: string;
  bans: Ban[];
}

const madeTogether = 5; // seconds; bans of the same person are created within this time

const isAlike = (ban: Ban, last: Ban): boolean =>
  ban.reason === last.reason &&
  ban.durationSeconds === last.durationSeconds &&
  ban.invokerUid === last.invokerUid &&
  Boolean(ban.created && last.created) &&
  Math.abs(ban.created! - last.created!) <= madeTogether;

export function groupBans(bans: Ban[]): BanGroup[] {
  const all: BanGroup[] = [];
  let order = kinds;
  const rank = (ban: Ban) => Math.max(...order.map((kind, i) => (ban[kind] ? i : -1)));
  for (const ban of [...bans].sort((a, b) => a.banId - b.banId)) {
    const last = all.at(-1)?.bans.at(-1);
    // If several people were banned at once, their bans differ only in their kind: identity, address, device
    // or name. The bans of each person follow one another in the same order of kinds. So a ban that does not
    // continue this order is the first ban of the next person.
    const isOneMore = last && isAlike(ban, last);
    if (!isOneMore) order = ban.uid ? kindsNow : kinds;
    if (isOneMore && rank(ban) > rank(last)) all.at(-1)!.bans.push(ban);
    else all.push({ id: String(ban.banId), bans: [ban] });
  }
  return all;
}

// The readable form of a pattern: "^Eli$" matches only one name, so it is shown as "Eli".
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

// Returns how long a ban still lasts, rounded up to minutes, hours or days. The server cannot edit a ban,
// only replace it by a new one. The new ban gets this time, and not the full duration again. If the ban seems
// to be over already, our clock is wrong, and the full duration is returned.
export function timeLeft(ban: Ban, now = Date.now() / 1000): number {
  const left = endOf(ban) - now;
  if (left <= 0) return ban.durationSeconds;
  const unit = [86_400, 3600].find((each) => left > 48 * each) ?? 60;
  return Math.min(Math.ceil(left / unit) * unit, ban.durationSeconds);
}
