import type { LucideIcon } from 'lucide-react';
import { t } from '../texts';

export interface TableAction<Row> {
  label: string;
  Icon?: LucideIcon; // without one it only stands in the menu of the right mouse button
  takes: 'nothing' | 'one' | 'some'; // rows that must be selected
  suits?: (rows: Row[]) => boolean; // where not every row will do
  isMain?: boolean; // a double click and Enter do it too
  isDanger?: boolean; // so does the Delete key; it has to ask first
  asks?: boolean; // opens a form or a question, as what is dangerous always does
  key?: string; // does it, too
  needs?: string[]; // only for who has one of these permissions
  run: (rows: Row[]) => void;
}

// Whether it can be done with the rows that are selected.
export const fits = <Row>({ takes, suits }: TableAction<Row>, rows: Row[]): boolean =>
  (takes === 'nothing' || (takes === 'one' ? rows.length === 1 : rows.length > 0)) && (suits?.(rows) ?? true);

// What its button and its menu line say.
export const labelOf = <Row>({ label, isDanger, asks }: TableAction<Row>): string =>
  isDanger || asks ? t('menu.asks', { label }) : label;
