import type { ClientNode } from '../../backend/tree';
import type { TreeRow } from '../../stores/channelTree';

// Rows were added or removed above the visible part of the tree. Returns by how many rows the visible ones
// have moved down (negative = up). `first` and `end` are the limits of the visible rows. If they have moved
// by different distances, the most frequent distance counts, and if two are equally frequent, that of the
// upper rows.
export function shiftAbove(before: TreeRow[], now: TreeRow[], first: number, end: number): number {
  const places = new Map(now.map(({ id }, i) => [id, i]));
  const shares = new Map<number, number>();
  before.slice(first, end).forEach(({ id }, i) => {
    const place = places.get(id);
    if (place === undefined) return;
    const shift = place - first - i;
    shares.set(shift, (shares.get(shift) ?? 0) + 1);
  });
  const most = Math.max(...shares.values());
  return [...shares].find(([, share]) => share === most)?.[0] ?? 0;
}

const few = 5; // rows; a person who has moved further than this has changed the channel

// By how many rows the row under the pointer has moved down. The tree then scrolls by the same distance, so
// that the user does not click the wrong row. `shift` is the distance by which most visible rows have moved.
// null = the row was removed, or it has moved much further than the others, because the person has changed
// the channel.
export function shiftAt(before: TreeRow[], now: TreeRow[], at: number, shift: number): number | null {
  const place = now.findIndex(({ id }) => id === before[at]?.id);
  return place >= 0 && Math.abs(place - at - shift) <= few ? place - at : null;
}

// The row at the top of the view after a login. Usually this is the first row of the tree. If the user's own
// row would not be visible then, it is the user's channel. `room` is the number of visible rows.
export function firstOnArrival(
  rows: TreeRow[],
  { id: own, parentId }: Pick<ClientNode, 'id' | 'parentId'>,
  room: number,
): number {
  const isBelow = rows.findIndex(({ id }) => id === own) >= room;
  return isBelow ? rows.findIndex(({ id }) => id === parentId) : 0;
}
