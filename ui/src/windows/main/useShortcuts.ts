import { useEffect, useRef } from 'react';
import { keyBinding, latinLetterOf } from '../../actions/hotkeys';
import { isHeld } from '../../actions/onePress';
import type { MenuEntries } from '../../stores/menuLines';
import { settings } from '../../stores/settings';

// Handles the keyboard shortcuts of the menus, and opens the menu bar with Alt or F10. Hotkeys that the user
// has chosen have priority. `leaveMenu` closes the open menu; null = no menu is open.
export function useShortcuts(
  entries: MenuEntries,
  openMenus: () => void,
  leaveMenu: (() => void) | null,
): void {
  const latest = useRef({ entries, openMenus, leaveMenu });
  latest.current = { entries, openMenus, leaveMenu };

  useEffect(() => {
    let isAltAlone = false;
    const isBusy = () => document.querySelector('.modal-overlay, .menu-popover') !== null;

    function onKeyDown(event: KeyboardEvent): void {
      // A video can have its own window. `passOnKeys` forwards the keys from there to this page, so that the
      // hotkeys work. Menu shortcuts must not work there, because the user does not see the menus. So
      // forwarded keys are ignored here.
      if (!event.isTrusted) return;
      isAltAlone =
        event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey;
      if (event.defaultPrevented) return;
      const keys = keyBinding(event, latinLetterOf(event));
      const entry = latest.current.entries.find((each) => each !== '-' && keys && each.keys === keys);
      if ((!entry && keys !== 'f10') || ownKeys().includes(keys!)) return;
      const { leaveMenu } = latest.current;
      // `isBusy` searches the whole page, so it is only called for keys that belong to a shortcut
      if (!(entry && leaveMenu) && isBusy()) return;
      if (entry && entry !== '-') {
        event.preventDefault();
        if (entry.disabled || (isHeld(event) && !entry.repeats)) return;
        // Ctrl+W closes the conversation or leaves the server, but not while the user is writing: in many
        // programs it deletes the last word. In full screen they may want to close the picture.
        const isWriting =
          (event.target instanceof HTMLTextAreaElement && event.target.value) ||
          (event.target as Element).closest('.chat-find');
        if (keys === 'ctrl+w' && (isWriting || document.fullscreenElement)) return;
        leaveMenu?.();
        entry.run?.();
      } else if (keys === 'f10') {
        event.preventDefault();
        latest.current.openMenus();
      }
    }
    function onKeyUp({ key }: KeyboardEvent): void {
      if (key === 'Alt' && isAltAlone && !isBusy() && !isAltTaken()) latest.current.openMenus();
      isAltAlone = false;
    }
    const forget = () => void (isAltAlone = false);
    window.addEventListener('keydown', onKeyDown);
    window.addEventListener('keyup', onKeyUp);
    window.addEventListener('mousedown', forget);
    window.addEventListener('blur', forget);
    return () => {
      window.removeEventListener('keydown', onKeyDown);
      window.removeEventListener('keyup', onKeyUp);
      window.removeEventListener('mousedown', forget);
      window.removeEventListener('blur', forget);
    };
  }, []);
}

// The keys that the user has chosen for push-to-talk, hotkeys and whispering. They have priority over the
// menus: if Alt or F10 is the push-to-talk key, the menu bar must not open each time the user talks.
function ownKeys(): string[] {
  const { pushToTalkKey, hotkeys, whisperHolds } = settings.get();
  return [pushToTalkKey, ...[...hotkeys, ...whisperHolds].map(({ binding }) => binding)];
}
const isAltTaken = () => ownKeys().some((binding) => /^alt(left|right)?$/.test(binding));
