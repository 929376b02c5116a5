import { goesOnWriting, hotkeyOf, isLetter, isTextField, bindingsOf } from '../actions/hotkeys';
import { controls, isHeld } from '../actions/onePress';
import { isEnteringWithPassword } from '../actions/people';
import {
  addStrayLetters,
  areLettersStray,
  isPressInText,
  isStrayPress,
  keepLettersStray,
  loseLetter,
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
  document.querySelector('.modal-overlay, .menu-popover') !== null;

// Where Enter sends a message that the user has begun, if their last click was there. Sliders and dividers do
// not use this key. In the conversation, users rather mean their message than a link or button. A tab is not
// among them, since it may have led to an old draft for other people.
const beside = '.chat-history, .greeting, [role=separator], input[type=range]';
const isBeside = (element: Element): boolean => element.closest(beside) !== null;

// Whether the last click was there, or on something that cannot have the focus.
let hasClickedBeside = false;

function watchClicks(): void {
  const click = ({ target }: Event) => {
    hasClickedBeside = isBeside(target as Element) || !(target as Element).closest(controls);
  };
  const forget = () => void (hasClickedBeside = false);
  window.addEventListener('pointerdown', click, true);
  window.addEventListener('blur', forget);
  dialogs.subscribe(forget);
}

// Sends the message that the user has begun. Returns false if Enter is meant for something else.
function sendMessage({ key, shiftKey, target }: KeyboardEvent): boolean {
  if (key !== 'Enter' || shiftKey || !hasClickedBeside || usesTab() || isForOthers()) return false;
  const row = document.querySelector('.chat-input-row');
  const begun = row?.querySelector<HTMLElement>('[data-unsent]');
  if (!begun || !(target === document.body || isBeside(target as Element))) return false;
  begun.focus();
  row!.querySelector<HTMLElement>(':scope > button:last-child')!.click();
  return true;
}

// In the main window, users can type a message without a click on the message field. It gets the focus before
// the browser inserts the letter.
export function startLetters(): void {
  const keydown = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !event.isTrusted || isTextField(event.target as Element)) return;
    if (hotkeyOf(bindingsOf(event))) return;
    const isStray = areLettersStray(event);
    if (isPressInText(event) || isStrayPress(event) || sendMessage(event)) {
      event.preventDefault();
      event.stopPropagation();
    }
    if (!isLetter(event) || isHeld(event)) return;
    // If the user's text field has just disappeared, they may still be typing the next sentence for it.
    const wroteElsewhere = goesOnWriting(event);
    if (isStray || wroteElsewhere) keepLettersStray();
    // A link in another program can open a question while the user is typing there.
    if (dialogs.get().some(({ isUnasked }) => isUnasked)) loseLetter();
    if (wroteElsewhere || isForOthers()) return;
    focusMessageField();
    // While the program connects, there is no message field yet. Users who type nevertheless do not look at this
    // window, and may go on when the field appears.
    if (isStray || !isTextField(document.activeElement!)) addStrayLetters();
  };
  window.addEventListener('keydown', keydown, true);
  watchStrayLetters();
  watchClicks();
}
