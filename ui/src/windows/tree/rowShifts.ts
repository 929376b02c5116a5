import type { ClientNode } from '../../backend/tree';
import type { TreeRow } from '../../stores/channelTree';

// Returns by how many rows the visible rows have moved down (negative = up), because rows were added or
// removed above them. `first` is the index of the first visible row, and `end` is the index after the last
// one. If the rows have moved by different distances, the most frequent distance counts. If two distances are
// equally frequent, the one of the upper rows counts.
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

// Returns by how many rows a single row has moved down. null = it was removed.
export function shiftOf(before: TreeRow[], now: TreeRow[], at: number): number | null {
  const place = now.findIndex(({ id }) => id === before[at]?.id);
  return place >= 0 ? place - at : null;
}

// rows; if a person's row has moved this much further than the other rows, the person has changed the channel
const few = 5;

// Returns by how many rows the row under the pointer has moved down. The tree then scrolls by the same
// distance, so that the user does not click the wrong row. `shift` is the distance by which most visible rows
// have moved. Returns null if the row was removed, or if it has moved much further than the others, because
// the person has changed the channel.
export function shiftAt(before: TreeRow[], now: TreeRow[], at: number, shift: number): number | null {
  const own = shiftOf(before, now, at);
  return own !== null && Math.abs(own - shift) <= few ? own : null;
}

// Returns the row that has to be at the top of the view after a login. Usually this is the first row of the
// tree. But if the user's own row would then be out of view, it is the row of the user's channel. `room` is
// the number of rows that fit into the view.
export function firstOnArrival(
  rows: TreeRow[],
  { id: own, parentId }: Pick<ClientNode, 'id' | 'parentId'>,
  room: number,
): number {
  const isBelow = rows.findIndex(({ id }) => id === own) >= room;
  return isBelow ? rows.findIndex(({ id }) => id === parentId) : 0;
}
