import { expect, test, vi } from 'vitest';
import type { VoiceState } from '../../backend/voice';
import { notices } from '../../stores/dialogs';
import { voice } from '../../stores/voice';
import { type Share, shares, startShares } from './shares';

const listeners = vi.hoisted(() => new Map<string, (event: object) => void>());
vi.mock('../../backend/backend', () => ({
  onEvent: (name: string, listener: (event: object) => void) => listeners.set(name, listener),
  quietly: () => {},
  request: () => Promise.resolve([]),
}));
vi.mock('./sessions', () => ({ hasSession: () => false }));

test('if the desktop ends a share, that is no failure, and the notice stays until the user has seen it', () => {
  vi.useFakeTimers();
  const page = { hasFocus: false };
  const window = Object.assign(new EventTarget(), { setTimeout });
  vi.stubGlobal('window', window);
  vi.stubGlobal('document', { hasFocus: () => page.hasFocus });
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem: () => {} });
  const focus = (hasFocus: boolean) => {
    page.hasFocus = hasFocus;
    window.dispatchEvent(new Event(hasFocus ? 'focus' : 'blur'));
  };
  startShares(() => {});
  const end = (keysEverywhere: boolean) => {
    voice.set({ keysEverywhere } as VoiceState);
    const origin = { screen: { id: 'screen:0', label: 'Screen', kind: 'screen' } };
    shares.set([
      { server: { id: 'a' }, name: 'Screen', capture: 1, origin, end: () => {} } as unknown as Share,
    ]);
    listeners.get('media:on-native-capture-ended')!({ id: 1, reason: 'source-closed' });
    return notices.get()[0];
  };
  expect(end(true)).toMatchObject({ isFailure: true });
  expect(end(false)).toMatchObject({ isFailure: false, action: { label: 'media.again' } });
  // No window has the focus for a minute, for example because the user has locked the screen. During this
  // time the notice must not disappear.
  vi.advanceTimersByTime(60_000);
  focus(true);
  vi.advanceTimersByTime(7_000);
  focus(false);
  vi.advanceTimersByTime(60_000);
  expect(notices.get()).toHaveLength(1);
  focus(true);
  vi.advanceTimersByTime(8_000);
  expect(notices.get()).toHaveLength(0);
});
