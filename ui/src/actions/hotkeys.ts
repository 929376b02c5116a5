import { onEvent, request } from '../backend/backend';
import { run } from '../stores/dialogs';
import { connections, activateServer } from '../stores/servers';
import { settings } from '../stores/settings';
import { setDeafened, setMuted, voice } from '../stores/voice';

// What a key can do. Names are kept in the user's settings.
export const hotkeyActions = {
  'microphone-toggle': () => run(setMuted(!voice.get()?.muted)),
  'microphone-mute': () => run(setMuted(true)),
  'microphone-open': () => run(setMuted(false)),
  'sound-toggle': () => run(setDeafened(!voice.get()?.deafened)),
  'next-server': () => {
    const { list, active } = connections.get();
    const next = list[(list.findIndex(({ id }) => id === active?.id) + 1) % list.length];
    if (next) run(activateServer(next.id));
  },
  'main-window': () => run(request('app:focus-main-window')),
};
export type HotkeyAction = keyof typeof hotkeyActions;

const byCode: Record<string, string> = {
  Space: 'space',
  NumpadMultiply: '*',
  NumpadSubtract: 'vk109',
  NumpadAdd: 'vk107',
  NumpadDivide: 'vk111',
  NumpadDecimal: 'vk110',
  ControlLeft: 'controlleft',
  ControlRight: 'controlright',
  ShiftLeft: 'shiftleft',
  ShiftRight: 'shiftright',
  AltLeft: 'altleft',
  AltRight: 'altright',
  MetaLeft: 'vk91',
  MetaRight: 'vk92',
};
const named = new Set(
  (
    'enter tab escape backspace pause insert delete home end pageup pagedown arrowup arrowdown arrowleft ' +
    'arrowright capslock numlock scrolllock'
  ).split(' '),
);

type KeyEvent = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'shiftKey' | 'altKey' | 'metaKey'>;

// The text by which the backend knows a key with its modifiers, or null for a key that it cannot watch.
export function keyBinding(event: KeyEvent): string | null {
  const { key, code } = event;
  const own = key === 'AltGraph' ? 'altgraph' : keyName(key, code);
  if (!own) return null;
  if (/^(Control|Shift|Alt|Meta)/.test(key)) return own;
  const held = [event.ctrlKey && 'ctrl', event.shiftKey && 'shift', event.altKey && 'alt', event.metaKey && 'meta'];
  return [...held.filter(Boolean), own].join('+');
}

function keyName(key: string, code: string): string | null {
  if (code in byCode) return byCode[code]!;
  if (/^Digit\d$/.test(code)) return code.slice(-1);
  if (/^Numpad\d$/.test(code) || /^F\d+$/.test(key)) return (code || key).toLowerCase();
  if (/^[a-z]$/i.test(key)) return key.toLowerCase();
  if (key === '+') return 'vk187';
  return named.has(key.toLowerCase()) ? key.toLowerCase() : null;
}

export const mouseBinding = (button: number): string | null =>
  ({ 1: 'mouse3', 3: 'mouse4', 4: 'mouse5' })[button] ?? null;

// While one of our windows has the focus, the keys are the pages' business; the backend watches them otherwise.
// Chords with a mouse button always come from the backend.
export function startHotkeys(isMainWindow: boolean): void {
  const act = (action: string) => hotkeyActions[action as HotkeyAction]?.();
  window.addEventListener('keydown', (event) => {
    if (event.repeat || (event.target as Element).closest('[data-captures-keys]')) return;
    const pressed = keyBinding(event);
    const match = settings.get().hotkeys.find(({ binding }) => binding === pressed);
    // A bare letter in a text field is writing.
    const isWriting = (event.target as Element).matches('input, textarea') && pressed?.length === 1;
    if (!match || isWriting) return;
    event.preventDefault();
    act(match.action);
  });
  if (!isMainWindow) return;
  onEvent('voice:on-hotkey-action', ({ action }) => act(action));
}

// The backend knows the keys only for as long as it runs.
export function sendHotkeys(): void {
  const { hotkeys, pushToTalkKey, whisperHolds } = settings.get();
  run(
    Promise.all([
      request('voice:configure-ptt', { enabled: pushToTalkKey !== '', binding: pushToTalkKey }),
      request('voice:configure-hotkey-actions', { actions: hotkeys.map(({ action, binding }) => ({ id: action, binding })) }),
      request('voice:configure-whisper-holds', { holds: whisperHolds }),
    ]),
  );
}
