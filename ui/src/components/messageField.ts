import { goesOnWriting, hotkeyOf, isLetter, isTextField, keysOf } from '../actions/hotkeys';
import { isHeld } from '../actions/onePress';

// Does nothing if there is no message field, as in the log and on a server that the user has left.
export const focusMessageField = (): void =>
  document.querySelector<HTMLElement>('.chat-input-row textarea:enabled')?.focus();

// In the main window, letters that the user types outside of text fields go into the message: the message
// field gets the focus before the letter arrives.
export function startLetters(): void {
  const keydown = (event: KeyboardEvent) => {
    if (!isLetter(event) || event.defaultPrevented || !event.isTrusted || isHeld(event)) return;
    if (isTextField(event.target as Element) || goesOnWriting(event) || hotkeyOf(keysOf(event))) return;
    if (document.fullscreenElement || document.querySelector('.modal, .menu-popover')) return;
    focusMessageField();
  };
  window.addEventListener('keydown', keydown, true);
}
