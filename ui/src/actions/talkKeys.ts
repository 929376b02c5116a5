import { send } from '../backend/backend';
import { settings } from '../stores/settings';
import { voice } from '../stores/voice';
import { commandKeys, mouseBinding } from './hotkeys';
import { menuOpens } from './systemMenu';

// Where the backend cannot watch the keyboard (on Wayland), the window in front passes on the keys that open the
// microphone. It must never miss their release: whatever takes the keyboard away counts as one, but the backend is told
// that it may be none.

const modifiers: Record<string, string> = { Control: 'ctrl', Shift: 'shift', Alt: 'alt', Meta: 'meta' };

// Other modifiers may be held as well.
export const isPressed = (binding: string, pressed: string | null): boolean => {
  const [wanted, now] = [binding.split('+'), (pressed ?? '').split('+')];
  return binding !== '' && wanted.at(-1) === now.at(-1) && wanted.every((part) => now.includes(part));
};

export function startTalkKeys(): void {
  // By what it does: the key that will be released, and what it was pressed together with.
  const held = new Map<string, { button: string; binding: string }>();
  // Again and again, as long as one is held: of a page that hangs the backend would never hear that it was let go.
  let reminder: ReturnType<typeof setInterval> | undefined;
  const tell = (isLost = false) => {
    clearInterval(reminder);
    if (held.size > 0) reminder = setInterval(tell, 500);
    send('voice:set-held-keys', { held: [...held.keys()], isLost });
  };

  function press(pressed: (string | null)[], button: string): void {
    // The backend does not wait for us to hear that a key is let go, unless it has to.
    if (voice.get()?.keysEverywhere) return;
    const { pushToTalkKey, whisperHolds } = settings.get();
    const found = [{ id: 'push-to-talk', binding: pushToTalkKey }, ...whisperHolds].filter(({ binding }) =>
      pressed.some((each) => isPressed(binding, each)),
    );
    found.forEach(({ id, binding }) => held.set(id, { button, binding }));
    if (found.length > 0) tell();
  }
  // Other keys may go up meanwhile, also modifiers: he types a capital letter while he whispers.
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

  window.addEventListener('keydown', (event) => press(commandKeys(event), event.code));
  window.addEventListener('keyup', ({ code }) => release(code, modifiers[code.replace(/(Left|Right)$/, '')]));
  window.addEventListener('mousedown', ({ button }) => press([mouseBinding(button)], `mouse ${button}`));
  window.addEventListener('mouseup', ({ button }) => release(`mouse ${button}`));
  window.addEventListener('blur', releaseAll);
  // Menus of the desktop and drags take the keyboard without a word.
  for (const taken of ['contextmenu', 'dragstart', menuOpens])
    window.addEventListener(taken, releaseAll, true);
  window.addEventListener('pagehide', releaseAll);
  document.addEventListener('visibilitychange', () => document.hidden && releaseAll());
}
