import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';
import { voiceState } from '../../dev/world';
import { settings } from '../stores/settings';
import { voice } from '../stores/voice';
import { startTalkKeys } from './talkKeys';

const backend = playBackend();
const listeners: [string, (event: object) => void][] = [];
const addEventListener = (type: string, listener: () => void) => void listeners.push([type, listener]);
vi.stubGlobal('window', { kq: backend.door, addEventListener });
vi.stubGlobal('document', { addEventListener: () => {} });
startTalkKeys();
const hear = (type: string, event: object) =>
  listeners.forEach(([heard, listener]) => heard === type && listener(event));
const element = (kind = '') => ({
  closest: () => (kind === 'captures' ? {} : null),
  matches: (selector: string) => kind !== '' && selector.startsWith(kind),
  preventDefault() {},
  stopPropagation() {},
});

test('a talk key works until it is released, whatever the user types in the meantime', () => {
  voice.set({ ...voiceState, keysEverywhere: false });
  settings.change({ pushToTalkKey: 'ctrl+f8', whisperHolds: [{ id: 'ann', binding: 'f9' }] as never });
  const key = (type: string, code: string, ctrlKey = false) =>
    hear(type, { ...element(), key: code.replace(/Left$/, ''), code, ctrlKey, target: element() });
  const held = () =>
    backend.calls.flatMap(({ channel, payload }) =>
      channel === 'voice:set-held-keys' ? [(payload as { held: string[] }).held.join()] : [],
    );
  key('keydown', 'F9');
  key('keydown', 'ShiftLeft');
  key('keyup', 'ShiftLeft');
  key('keydown', 'ControlLeft', true);
  key('keydown', 'F8', true);
  key('keyup', 'ControlLeft');
  key('keyup', 'F9');
  expect(held()).toEqual(['ann', 'ann,push-to-talk', 'ann', '']);
});

test('a mouse button for talking does not move the focus', () => {
  const isTaken = (button: number) => {
    const preventDefault = vi.fn();
    hear('mousedown', { button, preventDefault });
    return preventDefault.mock.calls.length > 0;
  };
  settings.change({ pushToTalkKey: 'mouse4' });
  voice.set({ ...voiceState, pushToTalk: true });
  expect([0, 2, 3].map(isTaken)).toEqual([false, false, true]);
});

test('a talk key does nothing else, unless the user types, chooses keys or uses Tab', () => {
  const isTaken = (key: string, on = '', more = {}) => {
    const preventDefault = vi.fn();
    const code = key === ' ' ? 'Space' : `Key${key.toUpperCase()}`;
    hear('keydown', { ...element(), key, code, target: element(on), preventDefault, ...more });
    return preventDefault.mock.calls.length > 0;
  };
  settings.change({ pushToTalkKey: 'space', whisperHolds: [{ id: 'ann', binding: 'c' }] as never });
  voice.set({ ...voiceState, pushToTalk: true });
  expect(isTaken(' ')).toBe(true);
  expect(isTaken(' ', '', { repeat: true })).toBe(true);
  expect(isTaken('C', '', { shiftKey: true })).toBe(true);
  expect(isTaken('c', '', { ctrlKey: true })).toBe(false); // Ctrl+C copies
  expect(isTaken('x')).toBe(false);
  expect(isTaken(' ', 'textarea')).toBe(false);
  expect(isTaken(' ', 'captures')).toBe(false);

  expect(isTaken(' ', '[type=checkbox]')).toBe(true);
  hear('keydown', { ...element(), key: 'Tab', code: 'Tab', target: element() });
  expect(isTaken(' ', '[type=checkbox]')).toBe(false);
  hear('pointerdown', {});
  expect(isTaken(' ', '[type=checkbox]')).toBe(true);

  voice.set({ ...voiceState, pushToTalk: false }); // off, but its key is still in the settings
  expect(isTaken(' ')).toBe(false);
});
