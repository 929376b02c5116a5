import type { Badge } from '../../backend/forum';

export const without = (badges: Badge[], gone: Badge[]): Badge[] =>
  badges.filter(({ id }) => gone.every((each) => each.id !== id));

export function moved(badges: Badge[], badge: Badge, to: number): Badge[] {
  const others = without(badges, [badge]);
  return [...others.slice(0, to), badge, ...others.slice(to)];
}
