import type { LucideIcon } from 'lucide-react';
import { t } from '../texts';

export interface TableAction<Row> {
  label: string;
  Icon?: LucideIcon; // without an icon the action has no button and is only in the context menu
  takes: 'nothing' | 'one' | 'some'; // how many rows must be selected
  suits?: (rows: Row[]) => boolean; // whether the action is possible for these rows
  isMain?: boolean; // a double click and Enter start it, too
  isDanger?: boolean; // the Delete key starts it, too; it must ask before it acts
  asks?: boolean; // the action first opens a form or a dialog; dangerous actions always do
  key?: string; // this key starts it, too
  needs?: string[]; // the user must have one of these permissions
  run: (rows: Row[]) => void;
}

// Whether the action is possible for the selected rows.
export const fits = <Row>({ takes, suits }: TableAction<Row>, rows: Row[]): boolean =>
  (takes === 'nothing' || (takes === 'one' ? rows.length === 1 : rows.length > 0)) && (suits?.(rows) ?? true);

// The text of the action's button and menu line.
export const labelOf = <Row>({ label, isDanger, asks }: TableAction<Row>): string =>
  isDanger || asks ? t('menu.asks', { label }) : label;
