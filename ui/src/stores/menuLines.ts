import type { RemoteIcon } from '../backend/tree';
import { namesText, t } from '../texts';
import { may, mayElsewhere } from './rights';
import { serverById } from './servers';

// A line of a menu in the menu bar, or of a context menu. In a list of lines, '-' is a separator.
export interface MenuEntry {
  label: string;
  icon?: RemoteIcon; // only shown in context menus
  checked?: boolean; // true = ticked; undefined = the line is no switch
  keys?: string; // in the menu bar: the keyboard shortcut, like 'ctrl+f8'
  repeats?: boolean; // runs again and again while its keys are held
  disabled?: boolean;
  needs?: string[]; // only for users who have one of these permissions on the server
  run?: () => void;
  submenu?: MenuEntries;
}
export type MenuEntries = (MenuEntry | '-')[];

// Returns the hint that the user has no right to do something in their own channel. The hint names this
// channel, because another one may be selected in the tree.
export function notHereText(connectionId: string, what: string): string {
  const tree = serverById(connectionId)?.tree;
  return t('rights.notHere', { channel: tree?.get(tree.self.get()?.parentId ?? '')?.name ?? '', what });
}

// Removes menu lines that the user may not use, and separators that are no longer needed. If the user may use
// some of these lines in other channels, a last line tells them so.
export function allowedEntries(connectionId: string | undefined, entries: MenuEntries): MenuEntries {
  const denied = (entry: MenuEntries[number]): entry is MenuEntry =>
    entry !== '-' && Boolean(entry.needs && connectionId && !may(connectionId, ...entry.needs));
  const notHere = entries
    .filter(denied)
    .filter(({ needs = [], disabled }) => !disabled && mayElsewhere(connectionId!, ...needs))
    .map(({ label }) => label.replace(/\s*…$/, ''));
  const left = entries.filter((entry) => !denied(entry));
  if (notHere.length > 0)
    left.push(...(left.length > 0 ? ['-' as const] : []), {
      label: notHereText(connectionId!, namesText(notHere)),
      disabled: true,
    });
  return left.filter((entry, i) => entry !== '-' || (i + 1 < left.length && left[i + 1] !== '-'));
}
