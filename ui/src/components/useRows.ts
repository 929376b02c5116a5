import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type FocusEvent, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { folded } from './search';

// One row alone, all from where the choice began, one more or less, or none: the keys only go there.
type Choice = 'one' | 'range' | 'toggle' | 'none';

interface RowsOptions<Row> {
  rows: Row[];
  idOf: (row: Row) => string;
  nameOf?: (row: Row) => string; // what typed letters find
  rowHeight: number;
  headHeight?: number; // of what lies over the first rows
  current: string | null; // the row of the keys; null for the first
  selected: ReadonlySet<string>;
  change: (now: { current?: string; selected?: ReadonlySet<string> }) => void;
  rangeOf?: (from: number, to: number) => ReadonlySet<string>; // where not all between two rows are meant
  goTogether?: (id: string, other: string) => boolean; // where some are not chosen with others
  onKey?: (event: KeyboardEvent, at: number) => boolean; // what the list itself does with a key; true: that was it
}

// The way through every long list: where a key leads, what it chooses, and who has the keys when their row has gone.
// Only the rows in sight are drawn, and the one with the keys. It has the focus itself, since screen readers hear of
// nothing else. To have it chooses nothing: a right click and the start of a drag give it, too.
export function useRows<Row>(options: RowsOptions<Row>) {
  const { rows, idOf, nameOf, rowHeight, headHeight = 0, current, selected, change } = options;
  const box = useRef<HTMLDivElement>(null);
  const hasFocus = useRef(false);
  const anchor = useRef('');
  const typed = useRef({ text: '', at: -Infinity });
  const last = useRef({ rows, at: 0 });

  const found = current === null ? 0 : rows.findIndex((row) => idOf(row) === current);
  const at = found >= 0 ? found : placeAfter(last.current.rows, rows, last.current.at, idOf);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeight,
    scrollPaddingStart: headHeight,
    overscan: 8,
    // In its order: what React moves loses the focus.
    rangeExtractor: (range) => {
      const drawn = defaultRangeExtractor(range);
      return rows.length === 0 || drawn.includes(at) ? drawn : [...drawn, at].sort((a, b) => a - b);
    },
  });
  const scrollTo = (index: number, align: 'auto' | 'center' = 'auto') =>
    virtualizer.scrollToIndex(index, { align });

  // While there is no row, the list itself has the focus. The virtualizer scrolls.
  function focusRow(): void {
    const row = box.current?.querySelector<HTMLElement>(`[data-index="${at}"]`) ?? box.current;
    if (row !== document.activeElement) row?.focus({ preventScroll: true });
  }
  // Whoever takes the place of a row that had the focus gets it at once. React tells of no blur then.
  useLayoutEffect(() => {
    if (rows.length > 0) last.current = { rows, at };
    if (hasFocus.current) focusRow();
  });

  // Leads the keys to a row from wherever they are.
  function focus(index: number): void {
    hasFocus.current = true;
    if (index === at) focusRow();
    else change({ current: idOf(rows[index]!) });
  }

  function choose(to: number, how: Choice): void {
    const index = Math.max(0, Math.min(rows.length - 1, to));
    const row = rows[index];
    if (!row) return;
    const id = idOf(row);
    if (how === 'none') change({ current: id });
    else change({ current: id, selected: chosenWith(index, id, how) });
    scrollTo(index);
  }

  function chosenWith(index: number, id: string, how: Choice): ReadonlySet<string> {
    if (how === 'range') {
      const begin = selected.has(anchor.current) ? rows.findIndex((row) => idOf(row) === anchor.current) : -1;
      const from = begin >= 0 ? begin : at;
      anchor.current = idOf(rows[from]!);
      if (options.rangeOf) return options.rangeOf(from, index);
      return new Set(rows.slice(Math.min(from, index), Math.max(from, index) + 1).map(idOf));
    }
    anchor.current = id;
    if (how === 'one') return new Set([id]);
    const next = new Set([...selected].filter((each) => options.goTogether?.(each, id) ?? true));
    if (!next.delete(id)) next.add(id);
    return next;
  }

  function lead(event: KeyboardEvent): boolean {
    const { key, ctrlKey, shiftKey, timeStamp } = event;
    if (event.altKey || event.metaKey) return false;
    const page = Math.floor(((box.current?.clientHeight ?? 0) - headHeight) / rowHeight) - 1;
    const next = stepFrom(at, key, rows.length, Math.max(1, page));
    const isTyping = timeStamp - typed.current.at < 800;
    if (next !== null) choose(next, shiftKey ? 'range' : ctrlKey ? 'none' : 'one');
    else if (key === ' ' && (ctrlKey || !isTyping)) choose(at, ctrlKey ? 'toggle' : 'one');
    else if (nameOf && key.length === 1 && !ctrlKey) {
      typed.current = { text: isTyping ? typed.current.text + key : key, at: timeStamp };
      const named = rowNamed(rows.map(nameOf), at, typed.current.text);
      if (named >= 0) choose(named, 'one');
    } else return false;
    return true;
  }

  // -1 for what is no row, like a button above them.
  const indexOf = ({ target }: { target: EventTarget }): number =>
    Number((target as Element).closest<HTMLElement>('[data-index]')?.dataset.index ?? -1);
  const isHere = (event: { target: EventTarget }) => event.target === box.current || indexOf(event) >= 0;

  return {
    at,
    choose,
    focus,
    indexOf,
    scrollTo,
    drawn: virtualizer.getVirtualItems(),
    height: virtualizer.getTotalSize(),
    inSight: () => virtualizer.range,
    // For the element that scrolls. To focus it is to focus the row of the keys.
    list: {
      ref: box,
      tabIndex: rows.length > 0 ? -1 : 0,
      onKeyDown(event: KeyboardEvent) {
        if (isHere(event) && (options.onKey?.(event, at) || lead(event))) event.preventDefault();
      },
      onFocus(event: FocusEvent) {
        hasFocus.current = isHere(event);
        const row = rows[indexOf(event)];
        if (event.target === box.current) focusRow();
        else if (row && (row !== rows[at] || current === null)) change({ current: idOf(row) });
      },
      // A window that is left behind keeps its place.
      onBlur: () => void (hasFocus.current &&= box.current!.contains(document.activeElement)),
    },
    rowProps: (index: number) => ({ 'data-index': index, tabIndex: index === at ? 0 : -1 }),
  };
}

export const choiceOf = ({ shiftKey, ctrlKey }: { shiftKey: boolean; ctrlKey: boolean }): Choice =>
  shiftKey ? 'range' : ctrlKey ? 'toggle' : 'one';

function stepFrom(at: number, key: string, count: number, page: number): number | null {
  const steps: Record<string, number> = {
    ArrowDown: at + 1,
    ArrowUp: at - 1,
    PageDown: at + page,
    PageUp: at - page,
    Home: 0,
    End: count - 1,
  };
  return steps[key] ?? null;
}

// Where the keys go on when their row has gone: from the next one that is still there, or else from the last before it.
export function placeAfter<Row>(before: Row[], now: Row[], at: number, idOf: (row: Row) => string): number {
  if (before === now) return at;
  const places = new Map(now.map((row, i) => [idOf(row), i]));
  const left = [...before.slice(at), ...before.slice(0, at).reverse()].find((row) => places.has(idOf(row)));
  return left === undefined ? 0 : places.get(idOf(left))!;
}

// The row that typed letters lead to: the next one whose name begins with them, starting over at the top. One letter
// moves on from the row, and so does the same one again; more may stay on it. -1 for none.
export function rowNamed(names: string[], from: number, typed: string): number {
  const wanted = folded(typed);
  const start = typed.length > 1 ? from : from + 1;
  const after = (i: number) => (i - start + names.length) % names.length;
  const found = names.flatMap((name, i) => (folded(name).startsWith(wanted) ? i : []));
  if (found.length > 0) return found.sort((a, b) => after(a) - after(b))[0]!;
  const [first = '', ...more] = typed;
  return more.length > 0 && more.every((letter) => letter === first) ? rowNamed(names, from, first) : -1;
}
