import type { RemoteIcon } from '../backend/tree';

// A line of a menu, whether it opens from the menu bar or with the right mouse button; '-' parts groups.
export interface MenuEntry {
  label: string;
  icon?: RemoteIcon; // only where the right mouse button opens the menu
  checked?: boolean; // present: the line is a switch
  keys?: string; // in the menu bar: the keys that do the same, as a binding
  disabled?: boolean;
  needs?: string[]; // only for who has one of these permissions on the server
  run?: () => void;
  submenu?: MenuEntries;
}
export type MenuEntries = (MenuEntry | '-')[];
