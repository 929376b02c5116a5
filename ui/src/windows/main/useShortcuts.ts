import { useEffect, useRef } from 'react';
import { keyBinding, letterOf } from '../../actions/hotkeys';
import { isHeld } from '../../actions/onePress';
import type { MenuEntries } from '../../stores/menuLines';
import { settings } from '../../stores/settings';

// Runs the shortcuts that the menus show, and opens the menus with Alt or F10. Keys that the user has
// assigned keep their own meaning. `leaveMenu` closes the open menu; null = none is open.
export function useShortcuts(
  entries: MenuEntries,
  openMenus: () => void,
  leaveMenu: (() => void) | null,
): void {
  const latest = useRef({ entries, openMenus, leaveMenu });
  latest.current = { entries, openMenus, leaveMenu };

  useEffect(() => {
    let isAltAlone = false;
    const isBusy = () => document.querySelector('.modal, .menu-popover') !== null;

    function onKeyDown(event: KeyboardEvent): void {
      if (!event.isTrusted) return; // was pressed in another window, see passOnKeys
      isAltAlone =
        event.key === 'Alt' && !event.repeat && !event.ctrlKey && !event.shiftKey && !event.metaKey;
      if (event.defaultPrevented) return;
      const keys = keyBinding(event, letterOf(event));
      const entry = latest.current.entries.find((each) => each !== '-' && keys && each.keys === keys);
      if ((!entry && keys !== 'f10') || ownKeys().includes(keys!)) return;
      const { leaveMenu } = latest.current;
      if (!(entry && leaveMenu) && isBusy()) return; // last, since searching the page takes longest
      if (entry && entry !== '-') {
        event.preventDefault();
        if (entry.disabled || (isHeld(event) && !entry.repeats)) return;
        // In many programs Ctrl+W deletes the last word: a user who is writing does not mean to close the
        // conversation.
        if (keys === 'ctrl+w' && event.target instanceof HTMLTextAreaElement && event.target.value) return;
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

// The keys that the user has assigned. If they talk with Alt or F10, these keys must not open a menu with
// each sentence.
function ownKeys(): string[] {
  const { pushToTalkKey, hotkeys, whisperHolds } = settings.get();
  return [pushToTalkKey, ...[...hotkeys, ...whisperHolds].map(({ binding }) => binding)];
}
const isAltTaken = () => ownKeys().some((binding) => /^alt(left|right)?$/.test(binding));
