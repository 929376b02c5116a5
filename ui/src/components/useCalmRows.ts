import { useEffect, useReducer, useRef } from 'react';

const rest = 400; // milliseconds; if the pointer has not moved for so long, the user is not aiming at a row
const longest = 2_000;
// Milliseconds. For this time after the user has dropped a row or has chosen something in its menu, all changes
// of the list are shown at once, because they count as results of that.
const answered = 1_000;

// Returns the rows that a list should draw. While the user moves the pointer over the list, new and removed
// rows have to wait. Otherwise another row could move under the pointer just before a click. But the user's
// own changes must appear at once: for each of them, the caller passes a new value as `own`.
export function useCalmRows<Rows>(rows: Rows, own: string) {
  const movedAt = useRef(-Infinity);
  const droppedAt = useRef(-Infinity);
  const shown = useRef({ rows, own, since: 0 });
  const [, look] = useReducer((times: number) => times + 1, 0);
  const now = performance.now();
  const { current } = shown;
  if (current.rows !== rows) {
    const isOwn = current.own !== own || now - droppedAt.current < answered;
    const mayWait = !isOwn && now - movedAt.current < rest;
    if (mayWait && (!current.since || now - current.since < longest)) current.since ||= now;
    else shown.current = { rows, own, since: 0 };
  } else {
    current.own = own;
    current.since = 0; // no changes are waiting to be shown
  }
  const isWaiting = shown.current.since > 0;
  useEffect(() => {
    if (!isWaiting) return;
    const clock = setInterval(look, rest / 2);
    return () => clearInterval(clock);
  }, [isWaiting]);
  const onPointerMove = () => void (movedAt.current = performance.now());
  const onDrop = () => void (droppedAt.current = performance.now());
  return { rows: shown.current.rows, onPointerMove, onDrop };
}

// Like `useCalmRows`, but for values that are created again at each rendering, such as a list of names. This
// hook compares their content to find out whether they have changed.
export function useCalmWords<Words>(words: Words, own: string) {
  const { rows, ...events } = useCalmRows(JSON.stringify(words), own);
  return { shown: JSON.parse(rows) as Words, ...events };
}
