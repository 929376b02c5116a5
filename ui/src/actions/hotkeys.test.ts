import { expect, test, vi } from 'vitest';
import { isUsedToWrite, keyBinding, letterOf, startHotkeys } from './hotkeys';

const press = (key: string, code: string, held = '') => ({
  key,
  code,
  ctrlKey: held.includes('c'),
  shiftKey: held.includes('s'),
  altKey: held.includes('a'),
  metaKey: held.includes('m'),
});

test.each([
  [press('M', 'KeyM', 'cs'), 'ctrl+shift+m'],
  [press('!', 'Digit1', 's'), 'shift+1'],
  [press('z', 'KeyY'), 'z'], // a German keyboard
  [press('F13', 'F13'), 'f13'],
  [press('5', 'Numpad5'), 'numpad5'],
  [press('-', 'NumpadSubtract'), 'vk109'],
  [press('+', 'BracketRight', 'c'), 'ctrl+vk187'],
  [press(' ', 'Space'), 'space'],
  [press('ArrowUp', 'ArrowUp', 'a'), 'alt+arrowup'],
  [press('Control', 'ControlRight', 'c'), 'controlright'],
  [press('AltGraph', 'AltRight'), 'altgraph'],
  [press('Ö', 'Semicolon', 's'), 'shift+ö'],
  [press('<', 'IntlBackslash'), '<'],
  [press('ф', 'KeyA'), 'ф'],
  [press('@', 'KeyQ'), null], // with AltGr
  [press('*', 'BracketRight', 's'), null], // the numeric keypad has it
  [press('Dead', 'Equal'), null],
])('%j', (event, binding) => {
  expect(keyBinding(event)).toBe(binding);
});

test('shortcuts work on keyboards with other letters, and stay where the letters are on all others', () => {
  expect(letterOf(press('л', 'KeyK'))).toBe('k');
  expect(letterOf(press('k', 'KeyV'))).toBe('k'); // Dvorak
  expect(letterOf(press(',', 'KeyW'))).toBe(','); // there, too: it must not close the server
  expect(letterOf(press('é', 'KeyW'))).toBe('é'); // Bépo
  expect(letterOf(press('Tab', 'Tab'))).toBe('Tab');
});

test('one is warned of talk keys with which one also writes', () => {
  for (const binding of ['v', 'ö', '.', 'shift+a', 'space', 'shiftleft', 'enter'])
    expect(isUsedToWrite(binding), binding).toBe(true);
  for (const binding of ['', 'f8', 'ctrl+v', 'controlleft', 'mouse4', 'numpad0', 'capslock'])
    expect(isUsedToWrite(binding), binding).toBe(false);
});

test('of several keys that a busy page comes to at once, the last one holds', async () => {
  const state = { muted: true, deafened: false };
  const ipc = async (channel: string, wanted: boolean) => {
    if (channel === 'voice:set-muted') state.muted = wanted;
    if (channel === 'voice:set-deafened') state.muted = state.deafened = wanted;
    return { ...state };
  };
  let tell = (_: object) => {};
  const on = (listener: typeof tell) => void (tell = listener);
  vi.stubGlobal('window', { addEventListener() {}, kq: { ipc, on } });
  startHotkeys(true);
  const press = (action: string, isDone: boolean) =>
    tell({ channel: 'voice:on-hotkey-action', args: [{ action, isDone, time: Date.now() }] });

  for (const [next, isDone] of [
    ['microphone-mute', true],
    ['sound-toggle', true],
    ['microphone-toggle', false],
  ] as const) {
    press('microphone-toggle', false);
    press(next, isDone);
    await new Promise((done) => setTimeout(done));
    expect(state.muted, next).toBe(true);
    Object.assign(state, { muted: true, deafened: false });
  }
});
