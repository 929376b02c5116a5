import { useEffect, useReducer, useRef } from 'react';
import type { TreeRow } from '../../stores/channelTree';

const rest = 400; // milliseconds without a movement: then nobody is about to click
const longest = 2_000;

// The rows to draw. Whatever comes or goes among them waits while the pointer moves over the tree, so that a click hits
// what was aimed at. What the user does himself shows at once: `own` tells it apart.
export function useCalmRows(rows: TreeRow[], own: string) {
  const movedAt = useRef(-Infinity);
  const shown = useRef({ rows, own, since: 0 });
  const [, look] = useReducer((times: number) => times + 1, 0);
  const now = performance.now();
  const { current } = shown;
  if (current.rows !== rows) {
    const mayWait = current.own === own && now - movedAt.current < rest;
    if (mayWait && (!current.since || now - current.since < longest)) current.since ||= now;
    else shown.current = { rows, own, since: 0 };
  }
  const isWaiting = shown.current.since > 0;
  useEffect(() => {
    if (!isWaiting) return;
    const clock = setInterval(look, rest / 2);
    return () => clearInterval(clock);
  }, [isWaiting]);
  return { rows: shown.current.rows, onPointerMove: () => void (movedAt.current = performance.now()) };
}

// How many rows have come (or, below 0, gone) above the first one in sight that is still there.
export function shiftAbove(before: TreeRow[], now: TreeRow[], first: number): number {
  const places = new Map(now.map(({ id }, i) => [id, i]));
  for (let i = first; i < before.length; i++) {
    const place = places.get(before[i]!.id);
    if (place !== undefined) return place - i;
  }
  return 0;
}
