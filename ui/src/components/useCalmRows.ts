import { useEffect, useReducer, useRef } from 'react';

const rest = 400; // milliseconds without a movement: then nobody is about to click
const longest = 2_000;
const answered = 1_000; // since the user has let go of something there: what changes then he has done himself

// The rows to draw. Whatever comes or goes among them waits while the pointer moves or clicks there, so that a click hits
// what was aimed at. What shows at once, because the user himself does it, changes `own`.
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
    current.since = 0; // it has become again what it was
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

// The same for what each drawing makes anew, like names.
export function useCalmWords<Words>(words: Words, own: string) {
  const { rows, ...events } = useCalmRows(JSON.stringify(words), own);
  return { shown: JSON.parse(rows) as Words, ...events };
}
