import { expect, test } from 'vitest';
import { isUsedToWrite, keyBinding, letterOf } from './hotkeys';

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
