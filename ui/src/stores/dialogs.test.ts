import { expect, test, vi } from 'vitest';
import { notices, showFailure, showNotice } from './dialogs';

test('a failure waits until the user is back, and then gives them time to read it', () => {
  vi.useFakeTimers();
  let isThere = false;
  vi.stubGlobal('document', { hasFocus: () => isThere });
  const page = Object.assign(new EventTarget(), { setTimeout });
  vi.stubGlobal('window', page);
  const shown = () => notices.get().map((each) => each.text);
  showNotice('saved');
  showFailure('not sent');
  vi.advanceTimersByTime(60_000);
  expect(shown()).toEqual(['not sent']);
  isThere = true;
  page.dispatchEvent(new Event('focus'));
  // A video fills the screen and hides the notice.
  vi.stubGlobal('document', { hasFocus: () => true, fullscreenElement: {} });
  page.dispatchEvent(new Event('fullscreenchange'));
  vi.advanceTimersByTime(60_000);
  vi.stubGlobal('document', { hasFocus: () => true });
  page.dispatchEvent(new Event('fullscreenchange'));
  vi.advanceTimersByTime(7_000);
  expect(shown()).toEqual(['not sent']);
  showFailure('not moved');
  vi.advanceTimersByTime(2_000);
  expect(shown()).toEqual(['not moved']);
  vi.advanceTimersByTime(7_000);
  expect(shown()).toEqual([]);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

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
