import type { ClientNode } from '../../backend/tree';
import type { TreeRow } from '../../stores/channelTree';

// By how many rows the visible rows have moved down, because other rows were added above them (negative =
// moved up). `first` and `end` are the limits of the visible rows. If the visible rows have moved by
// different distances, the most frequent distance is returned. If two are equally frequent, the distance of
// the upper rows is returned.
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

// How many rows the row under the pointer has moved. The tree scrolls by as much, so that the user clicks the
// right row. null = the row was removed, or the person has changed the channel. `shift` is how far the other
// rows have moved.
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
