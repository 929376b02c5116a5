import type { ClientNode } from '../../backend/tree';
import type { TreeRow } from '../../stores/channelTree';

// How many rows have come (or, below 0, gone) above those in sight that are still there. A single one may have changed
// its channel: the first two neighbours that have moved equally far tell.
export function shiftAbove(before: TreeRow[], now: TreeRow[], first: number): number {
  const places = new Map(now.map(({ id }, i) => [id, i]));
  let shift: number | undefined;
  for (let i = first; i < before.length; i++) {
    const place = places.get(before[i]!.id);
    if (place === undefined) continue;
    if (place - i === shift) return shift;
    shift = place - i;
  }
  return shift ?? 0;
}

// Which row stands first for the user who has just come: the top while his own fits there, `room` rows high, else
// that of his channel.
export function firstOnArrival(
  rows: TreeRow[],
  { id: own, parentId }: Pick<ClientNode, 'id' | 'parentId'>,
  room: number,
): number {
  const isBelow = rows.findIndex(({ id }) => id === own) >= room;
  return isBelow ? rows.findIndex(({ id }) => id === parentId) : 0;
}
