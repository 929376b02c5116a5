import type { ClientNode } from '../../backend/tree';
import type { TreeRow } from '../../stores/channelTree';

// How many rows were added above the visible ones, which go from `first` to `end`; below 0 = removed. If
// several people have changed the channel together, some visible rows have moved further than others. Then
// the shift of most rows counts, and with two equal halves the shift of the upper half.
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

const few = 5; // rows: a person whose row has moved further than the others has changed the channel

// How far the row under the pointer has moved, so that a click hits it, whatever was added or removed beside
// it. null if the row is gone, or if the person has changed the channel. `shift` is how far the other rows
// have moved.
export function shiftAt(before: TreeRow[], now: TreeRow[], at: number, shift: number): number | null {
  const place = now.findIndex(({ id }) => id === before[at]?.id);
  return place >= 0 && Math.abs(place - at - shift) <= few ? place - at : null;
}

// The first visible row for a user who has just connected: the top of the tree if their own row fits into the
// `room` rows that are visible then, otherwise the row of their channel.
export function firstOnArrival(
  rows: TreeRow[],
  { id: own, parentId }: Pick<ClientNode, 'id' | 'parentId'>,
  room: number,
): number {
  const isBelow = rows.findIndex(({ id }) => id === own) >= room;
  return isBelow ? rows.findIndex(({ id }) => id === parentId) : 0;
}
