import type { LucideIcon } from 'lucide-react';
import { compareNames } from '../texts';
import { type Folded, folded, searchFor } from './search';

export interface Column<Row> {
  title: string;
  width: string; // as in a CSS grid: '2fr', '90px'
  text: (row: Row) => string; // shown in the cell and used by the search
  order?: (row: Row) => number; // a number to sort by, if the text would sort wrongly
  look?: (row: Row) => string; // a CSS class for the cell
  iconOf?: (row: Row) => LucideIcon; // shown before the text
  iconText?: (row: Row) => string; // the icon's meaning as text, for screen readers
  isId?: boolean; // the text is an id: short searches match only its beginning
  isExtra?: boolean; // hidden in narrow windows
}

export interface Sorting {
  column: number;
  isDown: boolean;
}

export function sorted<Row>(rows: Row[], columns: Column<Row>[], sorting: Sorting | null): Row[] {
  const column = sorting && columns[sorting.column];
  if (!column) return rows;
  const { text, order } = column;
  const direction = sorting.isDown ? -1 : 1;
  // To sort faster, the text of each row is created only once, and not for every comparison.
  const keyed = rows.map((row) => ({ row, key: order ? order(row) : text(row) }));
  keyed.sort(
    ({ key: a }, { key: b }) =>
      direction * (typeof a === 'number' ? a - (b as number) : compareNames(a, b as string)),
  );
  return keyed.map(({ row }) => row);
}

interface Searched {
  text: Folded;
  isId: boolean;
}

// The texts by which the search finds a row. Each is created once.
export function searchTexts<Row>(columns: Column<Row>[]): (row: Row) => Searched[] {
  const texts = new Map<Row, Searched[]>();
  return (row) => {
    let those = texts.get(row);
    if (!those) {
      those = columns.map(({ text, isId = false }) => ({ text: folded(text(row)), isId }));
      texts.set(row, those);
    }
    return those;
  };
}

// The minimum length of a search that finds any part of an id. A shorter search only finds ids that begin
// with it. Otherwise it would match many ids by chance.
const partOfId = 6;

// The rows with a text that has every word of the search.
export function found<Row>(rows: Row[], textsOf: (row: Row) => Searched[], wanted: string): Row[] {
  const whole = folded(wanted.trim());
  if (!whole) return rows;
  const isFound = searchFor(wanted);
  return rows.filter((row) =>
    textsOf(row).some(({ text, isId }) =>
      isId && whole.length < partOfId ? text.startsWith(whole) : isFound(text),
    ),
  );
}
