import type { ContextMenuItem } from '../backend/app';
import { request } from '../backend/backend';
import type { MenuEntries } from '../stores/menuLines';

export const menuOpens = 'menu-opens'; // `window` gets this event when a context menu opens

// Shows the desktop's own context menu, and runs the action of the menu item that the user chooses.
// Returns false if they choose none.
export async function showMenu(entries: MenuEntries, at: { x: number; y: number }): Promise<boolean> {
  const actions = new Map<string, () => void>();
  const items = (list: MenuEntries, path: string): ContextMenuItem[] =>
    list.map((entry, i) => {
      if (entry === '-') return { type: 'separator' };
      const id = `${path}${i}`;
      const { label, icon, checked, disabled = false, run: action, submenu } = entry;
      if (action) actions.set(id, action);
      return {
        label,
        enabled: !disabled,
        ...(icon && { iconId: icon.iconId, serverUniqueId: icon.serverUniqueId }),
        ...(checked !== undefined && { type: 'checkbox', checked }),
        ...(action && { id }),
        ...(submenu && { submenu: items(submenu, `${id}.`) }),
      };
    });
  window.dispatchEvent(new Event(menuOpens));
  const chosen = await request('context-menu:show', { items: items(entries, ''), ...at });
  if (chosen) actions.get(chosen)?.();
  return Boolean(chosen);
}
