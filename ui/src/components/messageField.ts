import { goesOnWriting, hotkeyOf, isLetter, isTextField, keysOf } from '../actions/hotkeys';
import { isHeld } from '../actions/onePress';

// There is none in the log, nor on a server that the user has left.
export const focusMessageField = (): void =>
  document.querySelector<HTMLElement>('.chat-input-row textarea:enabled')?.focus();

// For the main window: what is typed outside of text fields belongs to the message. The field has the focus before the
// letter arrives.
export function startLetters(): void {
  const keydown = (event: KeyboardEvent) => {
    if (!isLetter(event) || event.defaultPrevented || !event.isTrusted || isHeld(event)) return;
    if (isTextField(event.target as Element) || goesOnWriting(event) || hotkeyOf(keysOf(event))) return;
    if (document.fullscreenElement || document.querySelector('.modal, .menu-popover')) return;
    focusMessageField();
  };
  window.addEventListener('keydown', keydown, true);
}
