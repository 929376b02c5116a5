import { goesOnWriting, hotkeyOf, isLetter, isTextField, bindingsOf } from '../actions/hotkeys';
import { isHeld } from '../actions/onePress';
import { isEnteringWithPassword } from '../actions/people';
import {
  addStrayLetters,
  areLettersStray,
  isStrayPress,
  keepLettersStray,
  watchStrayLetters,
} from '../actions/strayLetters';
import { usesTab } from '../actions/talkKeys';
import { dialogs } from '../stores/dialogs';

// Moves the focus to the message field, if there is one. The event log has none, for example.
export const focusMessageField = (): void =>
  document.querySelector<HTMLElement>('.chat-input-row textarea:enabled')?.focus();

// Whether typed keys are meant for something else than the message. A dialog appears a moment after it was
// opened.
const isForOthers = (): boolean =>
  document.fullscreenElement !== null ||
  dialogs.get().length > 0 ||
  isEnteringWithPassword() ||
  document.querySelector('.modal, .menu-popover') !== null;

// In the main window, users can type a message without a click on the message field. It gets the focus before
// the browser inserts the letter.
export function startLetters(): void {
  const keydown = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !event.isTrusted || isTextField(event.target as Element)) return;
    if (hotkeyOf(bindingsOf(event))) return;
    const isStray = areLettersStray();
    if (isStrayPress(event) && !usesTab()) {
      event.preventDefault();
      event.stopPropagation();
    }
    if (!isLetter(event) || isHeld(event) || goesOnWriting(event)) return;
    if (isStray) keepLettersStray();
    if (isForOthers()) return;
    focusMessageField();
    if (isStray && isTextField(document.activeElement!)) addStrayLetters();
  };
  window.addEventListener('keydown', keydown, true);
  watchStrayLetters();
}
