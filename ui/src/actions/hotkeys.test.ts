import { expect, test, vi } from 'vitest';
import { voiceState } from '../../dev/world';
import { notices } from '../stores/dialogs';
import { settings } from '../stores/settings';
import { voice } from '../stores/voice';
import { loadLanguage } from '../texts';
import {
  changeWhispers,
  chooseHotkey,
  chooseTalkKey,
  commandKeys,
  hotkeyOf,
  isUsedToWrite,
  keyBinding,
  latinLetterOf,
  passOnKeys,
  startHotkeys,
} from './hotkeys';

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
  [press('', 'F14'), 'f14'],
  [press('\0', 'F24'), 'f24'],
  [press('MicrophoneVolumeMute', 'F20'), 'f20'],
  [press('', 'CapsLock'), 'capslock'],
  [press('', 'Lang1'), null],
  [press('5', 'Numpad5'), 'numpad5'],
  [press('-', 'NumpadSubtract'), 'vk109'],
  [press('Enter', 'NumpadEnter'), 'vk269'], // differs from the main Enter key, which sends messages
  [press('+', 'BracketRight', 'c'), 'ctrl+vk187'],
  [press(' ', 'Space'), 'space'],
  [press('ArrowUp', 'ArrowUp', 'a'), 'alt+arrowup'],
  [press('Control', 'ControlRight', 'c'), 'controlright'],
  [press('AltGraph', 'AltRight'), 'altgraph'],
  [press('Ö', 'Semicolon', 's'), 'shift+ö'],
  [press('<', 'IntlBackslash'), '<'],
  [press('ф', 'KeyA'), 'ф'],
  [press('@', 'KeyQ'), null], // typed with AltGr
  [press('*', 'BracketRight', 's'), null], // the name '*' already belongs to a key on the numeric keypad
  [press('Dead', 'Equal'), null],
])('%j', (event, binding) => {
  expect(keyBinding(event)).toBe(binding);
});

test('shortcuts work on keyboards without Latin letters, and follow the letters on all others', () => {
  expect(latinLetterOf(press('л', 'KeyK'))).toBe('k');
  expect(latinLetterOf(press('k', 'KeyV'))).toBe('k'); // on a Dvorak keyboard, the US key "V" types "k"
  // On a Dvorak keyboard, the key in the place of "W" types a comma. It must not work as Ctrl+W, which closes
  // the tab.
  expect(latinLetterOf(press(',', 'KeyW'))).toBe(',');
  expect(latinLetterOf(press('é', 'KeyW'))).toBe('é'); // the French Bépo layout
  expect(latinLetterOf(press('Tab', 'Tab'))).toBe('Tab');
});

test('keys that users also write with are recognised, to warn about them as talk keys', () => {
  for (const binding of ['v', 'ö', '.', 'shift+a', 'space', 'shiftleft', 'enter'])
    expect(isUsedToWrite(binding), binding).toBe(true);
  for (const binding of ['', 'f8', 'ctrl+v', 'controlleft', 'mouse4', 'numpad0', 'capslock'])
    expect(isUsedToWrite(binding), binding).toBe(false);
});

test('the rest of a word is no command if the user is moved to another channel while writing', () => {
  const at = (timeStamp: number, isField: boolean, key = 'm', ctrlKey = false) => {
    const target = {
      closest: () => null,
      matches: (fields: string) => isField && fields.includes('textarea'),
    };
    const event = { ...press(key, `Key${key.toUpperCase()}`), ctrlKey, target, timeStamp };
    return commandKeys(event as never);
  };
  expect(at(1000, true)).toEqual([]);
  expect(at(1200, false)).toEqual([]);
  expect(at(2100, false)).toEqual([]);
  at(2150, false, 'Shift'); // the user presses Shift for the next letter
  expect(at(2200, false)).toEqual([]);
  expect(at(3200, false)).toEqual(['m', 'm']);
  expect(at(3300, true)).toEqual([]);
  expect(at(3400, false, 'Enter')).toEqual(['enter', 'enter']);
  expect(at(3500, false), 'the next line').toEqual([]);
  at(3600, true);
  at(3700, true, 'Tab'); // with Tab the user leaves the text field on purpose
  expect(at(3800, false)).toEqual(['m', 'm']);
  at(3900, true);
  at(4000, true, '2', true); // with Ctrl+2 they go to another server
  expect(at(4100, false)).toEqual(['m', 'm']);
  at(4200, true);
  at(4300, true, 'Enter'); // with Enter they send a form, which disappears
  expect(at(4400, false)).toEqual(['m', 'm']);
});

test('a key that gets a new use loses its old one, and a notice says so', async () => {
  vi.stubGlobal('window', { kq: { ipc: async () => settings.get() }, addEventListener: () => {} });
  vi.stubGlobal('document', { documentElement: {}, hasFocus: () => false });
  await loadLanguage('en');
  const whisper = {
    id: 'Ana',
    label: 'Ana',
    binding: '',
    targetCount: 1,
    targetUids: ['Ana'],
    targetChannelIds: [],
  };
  const uses = () => {
    const { hotkeys, pushToTalkKey, whisperHolds } = settings.get();
    return [pushToTalkKey, whisperHolds[0]?.binding, ...hotkeys.map(({ action }) => action)];
  };
  const told = () => notices.get().map(({ text }) => text);
  chooseHotkey('microphone-toggle', 'f9');
  expect(told()).toEqual([]);
  chooseTalkKey('f9'); // F9 no longer mutes the microphone, since the user now presses it to talk
  expect(uses()).toEqual(['f9', undefined]);
  expect(told()).toEqual(['F9 no longer does: Mute or open the microphone']);
  changeWhispers([{ ...whisper, binding: 'f9' }], 'f9'); // the talk key may also be a whisper key
  expect(uses()).toEqual(['f9', 'f9']);
  expect(told()).toEqual([]);
  chooseHotkey('sound-toggle', 'f9');
  expect(uses()).toEqual(['', '', 'sound-toggle']);
  expect(told()).toEqual(['F9 no longer does: Speak while held, Whisper while held: Ana']);
  changeWhispers([{ ...whisper, binding: 'f9' }], 'f9');
  expect(uses()).toEqual(['', 'f9']);
  expect(told()).toEqual(['F9 no longer does: Sound off or on (current server)']);
  changeWhispers([{ ...whisper, label: 'Ana and Ben', binding: 'f9' }], 'f9');
  expect(told()).toEqual([]);
  // the list comes without the key of the other whisper
  const other = { ...whisper, id: 'Cleo', label: 'Cleo', binding: 'f9' };
  changeWhispers([whisper, other], 'f9');
  expect(told()).toEqual(['F9 no longer does: Whisper while held: Ana and Ben']);
  chooseTalkKey('f8');
  changeWhispers([whisper]);
  expect(told()).toHaveLength(1);
});

test('users who talk with a modifier key can mute themselves while they hold it', () => {
  const whisper = (binding: string) => ({ id: binding, binding }) as never;
  vi.spyOn(voice, 'get').mockReturnValue({ ...voiceState, pushToTalk: true });
  vi.spyOn(settings, 'get').mockReturnValue({
    ...settings.get(),
    pushToTalkKey: 'controlleft',
    whisperHolds: [whisper('altright'), whisper('ctrl+f7')],
    hotkeys: ['f7', 'f8', 'alt+f8', 'm'].map((binding) => ({ action: 'microphone-toggle', binding })),
  });
  const found = (binding: string) => hotkeyOf([binding])?.binding;
  expect(found('ctrl+f8')).toBe('f8');
  expect(found('ctrl+alt+f8')).toBe('f8');
  expect(found('alt+f8')).toBe('alt+f8');
  expect(found('shift+f8')).toBe(undefined);
  expect(found('ctrl+f7')).toBe(undefined); // a whisper key, so it must not trigger the hotkey F7
  expect(found('ctrl+m')).toBe(undefined);
  vi.restoreAllMocks();
});

test("a key press from a picture's own window gets an event of our window, with its time", () => {
  const kindOf = () =>
    class KeyboardEvent {
      constructor(readonly type: string) {}
    };
  const [Ours, Theirs] = [kindOf(), kindOf()];
  const heard: unknown[] = [];
  vi.stubGlobal('window', { KeyboardEvent: Ours });
  vi.stubGlobal('document', { body: { dispatchEvent: (event: unknown) => heard.push(event) } });
  vi.spyOn(voice, 'get').mockReturnValue({ ...voiceState, keysEverywhere: false });
  const child = {
    addEventListener: (type: string, pass: (event: object) => void) =>
      type === 'keydown' && pass(new Theirs(type)),
  };
  passOnKeys(child as never);
  expect(heard).toEqual([expect.any(Ours)]);
});

test('a busy page tells when each key was pressed, and does not repeat what the backend has done', async () => {
  const asked: unknown[] = [];
  const ipc = async (channel: string, payload: unknown) => void asked.push([channel, payload]);
  let tell = (_: object) => {};
  const on = (listener: typeof tell) => void (tell = listener);
  const listeners: Record<string, (event: object) => void> = {};
  const addEventListener = (type: string, listener: () => void) => void (listeners[type] = listener);
  vi.stubGlobal('window', { addEventListener, kq: { ipc, on } });
  vi.spyOn(settings, 'get').mockReturnValue({
    ...settings.get(),
    hotkeys: [{ action: 'microphone-toggle', binding: 'f8' }],
  });
  vi.spyOn(Date, 'now').mockReturnValue(50_000);
  vi.spyOn(performance, 'now').mockReturnValue(7000);
  startHotkeys(true);

  const target = { closest: () => null, matches: () => false };
  listeners.keydown!({ ...press('F8', 'F8'), target, timeStamp: 4000, preventDefault() {} });
  for (const isDone of [true, false])
    tell({ channel: 'voice:on-hotkey-action', args: [{ action: 'sound-toggle', isDone, time: 48_000 }] });
  expect(asked).toEqual([
    ['voice:press-sound-key', { action: 'microphone-toggle', time: 47_000 }],
    ['voice:press-sound-key', { action: 'sound-toggle', time: 48_000 }],
  ]);
});
