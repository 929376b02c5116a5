import { send } from '../backend/backend';
import { settings } from '../stores/settings';
import { startVoice, voice } from '../stores/voice';
import { commandKeys, hotkeyOf, isTextField, bindingsOf, mouseBinding, takes, talkBindings } from './hotkeys';
import { menuOpens } from './systemMenu';

// On Wayland the backend cannot watch the keyboard. So the page with the focus tells the backend which
// push-to-talk and whisper keys the user holds.
// If the page loses the focus, it cannot notice when the user releases a key, and the microphone might stay
// on. So the page reports all keys as released, and sets `isLost`, because the user may still hold them. If
// they were whispering, the backend then mutes the microphone.

const modifiers: Record<string, string> = { Control: 'ctrl', Shift: 'shift', Alt: 'alt', Meta: 'meta' };

// Whether the user has pressed the keys of `binding`. They may hold other modifiers as well.
export const isPressed = (binding: string, pressed: string | null): boolean => {
  const [wanted, now] = [binding.split('+'), (pressed ?? '').split('+')];
  return binding !== '' && wanted.at(-1) === now.at(-1) && wanted.every((part) => now.includes(part));
};

const isToTalk = (pressed: (string | null)[]): boolean =>
  talkBindings().some((binding) => pressed.some((each) => isPressed(binding, each)));

let hasTabbed = false; // the user has pressed Tab since the last click
export const usesTab = (): boolean => hasTabbed;

// Keeps push-to-talk and whisper keys from doing anything else outside of text fields. Otherwise the space
// bar, for example, would also press the button with the focus.
export function keepToTalking(page: Window): void {
  const keydown = (event: KeyboardEvent) => {
    const { key, ctrlKey, altKey, metaKey } = event;
    const target = event.target as Element;
    const pressed = bindingsOf(event);
    const isForPage =
      /^(Control|Shift|Alt|Meta)/.test(key) ||
      ((ctrlKey || altKey || metaKey) && /^[\p{L}\d]$/u.test(key)) || // Ctrl+C copies
      hotkeyOf(pressed) ||
      isTextField(target) ||
      (hasTabbed && takes(target, pressed[0] ?? '')) ||
      target.closest('[data-captures-keys]');
    if (isForPage || !isToTalk(pressed)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  page.addEventListener('keydown', keydown, true);
  // Mouse buttons for push-to-talk do nothing else. By default, a click would take the focus out of the
  // message field, and the middle button would paste text.
  const button = (event: MouseEvent) => isToTalk([mouseBinding(event.button)]) && event.preventDefault();
  page.addEventListener('mousedown', button, true);
  page.addEventListener('mouseup', button, true);
}

export function startTalkKeys(): void {
  startVoice();
  // The push-to-talk and whisper keys that the user holds. They are stored by their id, which is
  // 'push-to-talk' for the push-to-talk key. `button` is the key or mouse button that the user has pressed.
  // When they release it, the talking ends.
  const held = new Map<string, { button: string; binding: string }>();
  // While a key is held, the backend gets this message every 500 ms. If the messages stop, the page hangs,
  // and the backend can turn the microphone off.
  let reminder: ReturnType<typeof setInterval> | undefined;
  const tell = (isLost = false) => {
    clearInterval(reminder);
    if (held.size > 0) reminder = setInterval(tell, 500);
    send('voice:set-held-keys', { held: [...held.keys()], isLost });
  };

  function press(pressed: (string | null)[], button: string): void {
    // If the backend watches the keyboard itself, the page does not report push-to-talk and whisper keys: a
    // page that hangs could miss that the user has released a key.
    if (voice.get()?.keysEverywhere) return;
    const { pushToTalkKey, whisperHolds } = settings.get();
    const found = [{ id: 'push-to-talk', binding: pushToTalkKey }, ...whisperHolds].filter(({ binding }) =>
      pressed.some((each) => isPressed(binding, each)),
    );
    found.forEach(({ id, binding }) => held.set(id, { button, binding }));
    if (found.length > 0) tell();
  }
  // Talking ends only when the user releases one of the keys that started it. Other keys do not count. For
  // example, users may press and release Shift for a capital letter while they whisper.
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
    if (event.key === 'Tab') hasTabbed = true;
    press(commandKeys(event, hasTabbed), event.code);
  };
  const keyup = ({ code }: KeyboardEvent) => release(code, modifiers[code.replace(/(Left|Right)$/, '')]);
  window.addEventListener('keydown', keydown, true); // captured, because buttons do not pass on any keys
  window.addEventListener('keyup', keyup, true);
  window.addEventListener('pointerdown', () => void (hasTabbed = false), true);
  keepToTalking(window);
  window.addEventListener('mousedown', ({ button }) => press([mouseBinding(button)], `mouse ${button}`));
  window.addEventListener('mouseup', ({ button }) => release(`mouse ${button}`));
  window.addEventListener('blur', releaseAll);
  // Context menus and drag and drop take the keyboard away from the page without a 'blur' event. So all held
  // keys count as released.
  for (const taken of ['contextmenu', 'dragstart', menuOpens])
    window.addEventListener(taken, releaseAll, true);
  window.addEventListener('pagehide', releaseAll);
  document.addEventListener('visibilitychange', () => document.hidden && releaseAll());
}
