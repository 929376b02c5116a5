import { send } from '../backend/backend';
import { settings } from '../stores/settings';
import { voice } from '../stores/voice';
import { commandKeys, mouseBinding } from './hotkeys';

// Where the backend cannot watch the keyboard (on Wayland), the window in front passes on the keys that open the
// microphone. It must never miss their release: whatever takes the keyboard away counts as one, but the backend is told
// that it may be none.

const modifier = /^(Control|Shift|Alt|AltGraph|Meta)$/;

// Other modifiers may be held as well.
export const isPressed = (binding: string, pressed: string | null): boolean => {
  const [wanted, now] = [binding.split('+'), (pressed ?? '').split('+')];
  return binding !== '' && wanted.at(-1) === now.at(-1) && wanted.every((part) => now.includes(part));
};

export function startTalkKeys(): void {
  const held = new Map<string, string>(); // by what it does: the key that will be released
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
    found.forEach(({ id }) => held.set(id, button));
    if (found.length > 0) tell();
  }
  function release(isReleased: (button: string) => boolean): void {
    const gone = [...held].filter(([, button]) => isReleased(button));
    gone.forEach(([id]) => held.delete(id));
    if (gone.length > 0) tell();
  }
  const releaseAll = () => {
    if (held.size === 0) return;
    held.clear();
    tell(true);
  };

  window.addEventListener('keydown', (event) => press(commandKeys(event), event.code));
  window.addEventListener('keyup', (event) =>
    release((button) => button === event.code || modifier.test(event.key)),
  );
  window.addEventListener('mousedown', ({ button }) => press([mouseBinding(button)], `mouse ${button}`));
  window.addEventListener('mouseup', ({ button }) => release((each) => each === `mouse ${button}`));
  window.addEventListener('blur', releaseAll);
  window.addEventListener('pagehide', releaseAll);
  document.addEventListener('visibilitychange', () => document.hidden && releaseAll());
}
