import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import { voiceState } from '../../../dev/world';

test("refused keys turn their switch off, so that the desktop doesn't ask again at each start", async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door });
  const { changeSettings, settings } = await import('../../stores/settings');
  const { notices } = await import('../../stores/dialogs');
  (await import('../../stores/voice')).startVoice();
  (await import('./refusedKeys')).followRefusedKeys();
  changeSettings({ desktopShortcuts: true });
  for (let i = 0; i < 2; i++) {
    backend.emit('voice:on-state-changed', { ...voiceState, desktopShortcutsRefused: true });
    expect(settings.get().desktopShortcuts).toBe(false);
    expect(notices.get()).toMatchObject([{ stays: true }]);
    backend.emit('voice:on-state-changed', voiceState);
    changeSettings({ desktopShortcuts: true }); // the user turns it on again
    expect(notices.get()).toEqual([]);
  }
});
