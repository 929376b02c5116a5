import { expect, test } from 'vitest';
import { notices, showNotice } from './dialogs';

test('a fourth notice first replaces one that closes by itself, and otherwise the oldest', () => {
  const show = (text: string, stays: boolean) => {
    showNotice(text, false, undefined, stays);
    return notices.get().map((each) => each.text);
  };
  show('the microphone is open', true);
  for (const text of ['copied', 'saved']) show(text, false);
  expect(show('moved', false)).toEqual(['the microphone is open', 'saved', 'moved']);
  show('not sent', true);
  expect(show('poked', true)).toEqual(['the microphone is open', 'not sent', 'poked']);
  expect(show('copied', false)).toEqual(['the microphone is open', 'not sent', 'poked', 'copied']);
  expect(show('saved', false)).toEqual(['the microphone is open', 'not sent', 'poked', 'saved']);
  expect(show('asleep', true)).toEqual(['not sent', 'poked', 'asleep']);
});
