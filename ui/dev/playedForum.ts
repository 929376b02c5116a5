import type { Badge, Badges, ForumUser } from '../src/backend/forum';
import type { Answers, PlayedBackend } from './played';

const badge = (id: number, name: string, description?: string): Badge => ({
  id,
  name,
  imageUrl: '', // no picture: chromium cannot load the program's own URL schemes
  ...(description && { description }),
});
const team = badge(1, 'Team');
const owned = [
  team,
  badge(2, 'Early Supporter', 'Von Anfang an dabei'),
  badge(3, 'Übersetzerin', 'Für drei ganze Sprachen'),
  badge(4, 'Sommerfest 2025'),
  badge(5, 'Wer diesen Namen zu Ende liest, hat sich sein Abzeichen wirklich verdient'),
  badge(6, 'Gold'),
];

// A forum user with some badges, unless the mock has no forum.
export function playForum(isEmpty: boolean, emit: PlayedBackend['emit']): Answers {
  let chosen = owned.slice(1, 3);
  let user: ForumUser | null = null;
  const badges = (): Badges => ({ badges: [team, ...chosen], owned, permanentBadges: [team], equipMax: 3 });
  function log(username: string | null): null {
    user = username
      ? {
          username,
          userId: 7,
          isStaff: true,
          isPremium: true,
          badges: badges().badges,
          email: 'mira@example.org',
        }
      : null;
    emit('forum:on-identity-changed', user);
    return null;
  }
  if (!isEmpty) log('Mira');
  return {
    'forum:get-service': () => ({ address: isEmpty ? '' : 'https://forum.example.org', canProve: true }),
    'forum:get-identity': () => user,
    'forum:login': ({ username, password }: { username: string; password: string }) => {
      if (password === 'wrong') throw new Error('Name oder Passwort ist falsch.');
      log(username);
      return {};
    },
    'forum:logout': () => log(null),
    'forum:get-badges-state': badges,
    'forum:sync-badges': badges,
    'forum:equip-badges': ({ badgeIds }: { badgeIds: number[] }) => {
      chosen = badgeIds.flatMap((id) => owned.filter((each) => each.id === id));
      return badges();
    },
    'forum:redeem-badge': ({ code }: { code: string }) => {
      if (code !== 'gold') throw new Error('Diesen Code gibt es nicht.');
      return { ...badges(), redeemed: owned[5]! };
    },
  };
}
