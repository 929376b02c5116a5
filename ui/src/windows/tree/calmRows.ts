import type { ClientNode } from '../../backend/tree';
import type { TreeRow } from '../../stores/channelTree';

// How many rows have come (or, below 0, gone) above those in sight, from `first` until `end`. Several may have changed
// their channel together: what most of the others share counts, and of two halves the upper one's.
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

const few = 5; // rows: further away from the others a person has gone there by themselves

// The same for the row under the pointer, so that a click hits it, whatever has come or gone beside it. Nothing if it has
// gone; `shift` is that of the others.
export function shiftAt(before: TreeRow[], now: TreeRow[], at: number, shift: number): number | null {
  const place = now.findIndex(({ id }) => id === before[at]?.id);
  return place >= 0 && Math.abs(place - at - shift) <= few ? place - at : null;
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
