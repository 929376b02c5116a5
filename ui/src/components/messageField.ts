import { goesOnWriting, hotkeyOf, isLetter, isTextField, bindingsOf } from '../actions/hotkeys';
import { isHeld } from '../actions/onePress';

// Moves the focus to the message field, if there is one. The event log has none, for example.
export const focusMessageField = (): void =>
  document.querySelector<HTMLElement>('.chat-input-row textarea:enabled')?.focus();

// In the main window, users can type a message without a click on the message field. It gets the focus before
// the browser inserts the letter.
export function startLetters(): void {
  const keydown = (event: KeyboardEvent) => {
    if (!isLetter(event) || event.defaultPrevented || !event.isTrusted || isHeld(event)) return;
    if (isTextField(event.target as Element) || goesOnWriting(event) || hotkeyOf(bindingsOf(event))) return;
    if (document.fullscreenElement || document.querySelector('.modal, .menu-popover')) return;
    focusMessageField();
  };
  window.addEventListener('keydown', keydown, true);
}
