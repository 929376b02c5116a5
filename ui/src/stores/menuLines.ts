import type { RemoteIcon } from '../backend/tree';
import { namesText, t } from '../texts';
import { may, mayElsewhere } from './rights';
import { serverById } from './servers';

// A line of a menu, whether it opens from the menu bar or with the right mouse button; '-' parts groups.
export interface MenuEntry {
  label: string;
  icon?: RemoteIcon; // only where the right mouse button opens the menu
  checked?: boolean; // present: the line is a switch
  keys?: string; // in the menu bar: the keys that do the same, as a binding
  repeats?: boolean; // as long as its keys are held
  disabled?: boolean;
  needs?: string[]; // only for who has one of these permissions on the server
  run?: () => void;
  submenu?: MenuEntries;
}
export type MenuEntries = (MenuEntry | '-')[];

// What the user may not do because of the channel that he is in. What he looks at may be another one.
export function notHereText(connectionId: string, what: string): string {
  const tree = serverById(connectionId)?.tree;
  return t('rights.notHere', { channel: tree?.get(tree.self.get()?.parentId ?? '')?.name ?? '', what });
}

// The lines that the user sees: those that he may use there, without the '-' that part nothing then. What only the
// channel that he is in denies him is named.
export function offered(connectionId: string | undefined, entries: MenuEntries): MenuEntries {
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
