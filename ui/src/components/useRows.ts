import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type FocusEvent, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { folded } from './search';

// What a key or click does to the selection: 'one' selects only this row, 'range' all rows up to it, and
// 'toggle' adds or removes it. 'none' only moves the focus.
type SelectionMode = 'one' | 'range' | 'toggle' | 'none';

interface RowsOptions<Row> {
  rows: Row[];
  idOf: (row: Row) => string;
  nameOf?: (row: Row) => string; // typing the beginning of this name moves the focus to the row
  rowHeight: number;
  headHeight?: number; // height of the header that covers the first rows
  current: string | null; // id of the row that keys act on; null = the first row
  selected: ReadonlySet<string>;
  change: (now: { current?: string; selected?: ReadonlySet<string> }) => void;
  // Returns the ids of the rows that are selected when the user extends the selection from one row to
  // another. By default these are all rows between the two.
  rangeOf?: (from: number, to: number) => ReadonlySet<string>;
  goTogether?: (id: string, other: string) => boolean; // whether two rows may be selected together
  // Handles keys that only this list has. Returns true if it has handled the key.
  onKey?: (event: KeyboardEvent, at: number) => boolean;
}

// Keyboard navigation, selection and focus for all long lists. Only the visible rows and the current row are
// drawn.
// The current row itself has the focus, because screen readers only follow the focus. If this row disappears,
// another row gets the focus. Moving the focus does not change the selection, because a right click and a
// drag move the focus, too.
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
    // The drawn rows are sorted by their position: if React had to move an element, it would lose the focus.
    rangeExtractor: (range) => {
      const drawn = defaultRangeExtractor(range);
      return rows.length === 0 || drawn.includes(at) ? drawn : [...drawn, at].sort((a, b) => a - b);
    },
  });
  const scrollTo = (index: number, align: 'auto' | 'center' = 'auto') =>
    virtualizer.scrollToIndex(index, { align });

  // Moves the focus to the current row, or to the list itself if it is empty. The virtualizer scrolls to the
  // row, so the browser must not do that.
  function focusRow(): void {
    const row = box.current?.querySelector<HTMLElement>(`[data-index="${at}"]`) ?? box.current;
    if (row !== document.activeElement) row?.focus({ preventScroll: true });
  }
  // If the focused row disappears, the row in its place gets the focus at once. React reports no blur in this
  // case.
  useLayoutEffect(() => {
    if (rows.length > 0) last.current = { rows, at };
    if (hasFocus.current) focusRow();
  });

  // Moves the focus to a row, also from outside of the list.
  function focus(index: number): void {
    hasFocus.current = true;
    if (index === at) focusRow();
    else change({ current: idOf(rows[index]!) });
  }

  function choose(to: number, how: SelectionMode): void {
    const index = Math.max(0, Math.min(rows.length - 1, to));
    const row = rows[index];
    if (!row) return;
    const id = idOf(row);
    if (how === 'none') change({ current: id });
    else change({ current: id, selected: chosenWith(index, id, how) });
    scrollTo(index);
  }

  function chosenWith(index: number, id: string, how: SelectionMode): ReadonlySet<string> {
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

  // The index of the row in which an event has happened. -1 = outside of the rows, for example on a button
  // above them.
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
    // Props for the scrolling element around the rows. If it gets the focus, it passes the focus on to the
    // current row.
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
      // If the user changes to another window, the list still counts as focused.
      onBlur: () => void (hasFocus.current &&= box.current!.contains(document.activeElement)),
    },
    rowProps: (index: number) => ({ 'data-index': index, tabIndex: index === at ? 0 : -1 }),
  };
}

export const selectionModeOf = ({
  shiftKey,
  ctrlKey,
}: {
  shiftKey: boolean;
  ctrlKey: boolean;
}): SelectionMode => (shiftKey ? 'range' : ctrlKey ? 'toggle' : 'one');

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

// Chooses the new current row after the old one has disappeared: the next row that still exists, else the
// previous one.
export function placeAfter<Row>(before: Row[], now: Row[], at: number, idOf: (row: Row) => string): number {
  if (before === now) return at;
  const places = new Map(now.map((row, i) => [idOf(row), i]));
  const left = [...before.slice(at), ...before.slice(0, at).reverse()].find((row) => places.has(idOf(row)));
  return left === undefined ? 0 : places.get(idOf(left))!;
}

// Type-ahead: finds the next row whose name begins with the typed letters, and continues at the top after the
// last row. A single letter always moves to another row. With several letters, the current row may match,
// too. -1 = not found.
export function rowNamed(names: string[], from: number, typed: string): number {
  const wanted = folded(typed);
  const start = typed.length > 1 ? from : from + 1;
  const after = (i: number) => (i - start + names.length) % names.length;
  const found = names.flatMap((name, i) => (folded(name).startsWith(wanted) ? i : []));
  if (found.length > 0) return found.sort((a, b) => after(a) - after(b))[0]!;
  const [first = '', ...more] = typed;
  return more.length > 0 && more.every((letter) => letter === first) ? rowNamed(names, from, first) : -1;
}
