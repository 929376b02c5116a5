import type { TreeRow } from '../../stores/channelTree';

// How many rows have come (or, below 0, gone) above the first one in sight that is still there.
export function shiftAbove(before: TreeRow[], now: TreeRow[], first: number): number {
  const places = new Map(now.map(({ id }, i) => [id, i]));
  for (let i = first; i < before.length; i++) {
    const place = places.get(before[i]!.id);
    if (place !== undefined) return place - i;
  }
  return 0;
}
