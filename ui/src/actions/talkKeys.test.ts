import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';
import { settings } from '../stores/settings';

test('a key talks until it is let go, whatever is typed meanwhile', async () => {
  const backend = playBackend();
  const listeners = new Map<string, (event: object) => void>();
  const addEventListener = (type: string, listener: () => void) => listeners.set(type, listener);
  vi.stubGlobal('window', { kq: backend.door, addEventListener });
  vi.stubGlobal('document', { addEventListener: () => {} });
  const { startTalkKeys } = await import('./talkKeys');
  settings.change({ pushToTalkKey: 'ctrl+f8', whisperHolds: [{ id: 'ann', binding: 'f9' }] as never });
  startTalkKeys();

  const target = { closest: () => null, matches: () => false };
  const key = (type: string, code: string, ctrlKey = false) =>
    listeners.get(type)!({ key: code.replace(/Left$/, ''), code, ctrlKey, target });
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
