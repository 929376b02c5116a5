import { send } from '../backend/backend';
import { settings } from '../stores/settings';
import { startVoice, voice } from '../stores/voice';
import { commandKeys, hotkeyOf, isTextField, keysOf, mouseBinding, takes, talkBindings } from './hotkeys';
import { menuOpens } from './systemMenu';

// Where the backend cannot watch the keyboard (on Wayland), the window with the focus tells it about the keys
// that open the microphone. It must never miss that such a key is released. So whatever takes the keyboard
// from the page counts as a release, but with `isLost`: the user may still hold the key.

const modifiers: Record<string, string> = { Control: 'ctrl', Shift: 'shift', Alt: 'alt', Meta: 'meta' };

// Whether the user has pressed the keys of `binding`. They may hold other modifiers as well.
export const isPressed = (binding: string, pressed: string | null): boolean => {
  const [wanted, now] = [binding.split('+'), (pressed ?? '').split('+')];
  return binding !== '' && wanted.at(-1) === now.at(-1) && wanted.every((part) => now.includes(part));
};

const isToTalk = (pressed: (string | null)[]): boolean =>
  talkBindings().some((binding) => pressed.some((each) => isPressed(binding, each)));

let usesTab = false; // the user has pressed Tab since the last click

// Outside of text fields a key to talk or to whisper does nothing else, however long it is held. Otherwise
// each word would press the button that was clicked last.
export function keepToTalking(page: Window): void {
  const keydown = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    const target = event.target as Element;
    const pressed = keysOf(event);
    const isForPage =
      /^(Control|Shift|Alt|Meta)/.test(key) ||
      ((ctrlKey || altKey || metaKey) && /^[\p{L}\d]$/u.test(key)) || // Ctrl+C copies
      hotkeyOf(pressed) ||
      isTextField(target) ||
      (usesTab && takes(target, pressed[0] ?? '')) ||
      target.closest('[data-captures-keys]');
    if (isForPage || !isToTalk(pressed)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  page.addEventListener('keydown', keydown, true);
  // A mouse button for talking would take the focus out of a message that the user is writing, and the middle
  // one would paste.
  const button = (event: MouseEvent) => isToTalk([mouseBinding(event.button)]) && event.preventDefault();
  page.addEventListener('mousedown', button, true);
  page.addEventListener('mouseup', button, true);
}

export function startTalkKeys(): void {
  startVoice();
  // The held keys by what they do: the button whose release counts, and the binding with its modifiers.
  const held = new Map<string, { button: string; binding: string }>();
  // The backend is told again and again while a key is held: if this page hangs, it would never hear of the
  // release.
  let reminder: ReturnType<typeof setInterval> | undefined;
  const tell = (isLost = false) => {
    clearInterval(reminder);
    if (held.size > 0) reminder = setInterval(tell, 500);
    send('voice:set-held-keys', { held: [...held.keys()], isLost });
  };

  function press(pressed: (string | null)[], button: string): void {
    // If the backend watches the keyboard itself, it must not depend on this page to hear of a release.
    if (voice.get()?.keysEverywhere) return;
    const { pushToTalkKey, whisperHolds } = settings.get();
    const found = [{ id: 'push-to-talk', binding: pushToTalkKey }, ...whisperHolds].filter(({ binding }) =>
      pressed.some((each) => isPressed(binding, each)),
    );
    found.forEach(({ id, binding }) => held.set(id, { button, binding }));
    if (found.length > 0) tell();
  }
  // Other keys may be released in the meantime, even modifiers: users type a capital letter while they
  // whisper.
  function release(released: string, modifier = ''): void {
    const gone = [...held].filter(
      ([, { button, binding }]) => button === released || binding.split('+').slice(0, -1).includes(modifier),
    );
    gone.forEach(([id]) => held.delete(id));
    if (gone.length > 0) tell();
  }
  const releaseAll = () => {
    if (held.size === 0) return;
    held.clear();
    tell(true);
  };

  const keydown = (event: KeyboardEvent) => {
    if (event.key === 'Tab') usesTab = true;
    press(commandKeys(event, usesTab), event.code);
  };
  const keyup = ({ code }: KeyboardEvent) => release(code, modifiers[code.replace(/(Left|Right)$/, '')]);
  window.addEventListener('keydown', keydown, true); // captured, because buttons do not pass on any keys
  window.addEventListener('keyup', keyup, true);
  window.addEventListener('pointerdown', () => void (usesTab = false), true);
  keepToTalking(window);
  window.addEventListener('mousedown', ({ button }) => press([mouseBinding(button)], `mouse ${button}`));
  window.addEventListener('mouseup', ({ button }) => release(`mouse ${button}`));
  window.addEventListener('blur', releaseAll);
  // The desktop's menus and drag and drop take the keyboard, and no event tells the page that.
  for (const taken of ['contextmenu', 'dragstart', menuOpens])
    window.addEventListener(taken, releaseAll, true);
  window.addEventListener('pagehide', releaseAll);
  document.addEventListener('visibilitychange', () => document.hidden && releaseAll());
}
