import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('a take is stored once, however often the user says stop', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  const { startRecording, stopRecording } = await import('./recording');
  const { dialogs } = await import('./dialogs');
  const state = { recording: false, seconds: 0, mostSeconds: 1800, waiting: true, inMemoryOnly: false };
  backend.answers['voice:is-recording'] = backend.answers['voice:finish-recording'] = () => state;
  backend.answers['app:show-save-dialog'] = () => '/home/mira/take.wav';
  await Promise.all([stopRecording(), stopRecording(), startRecording()]);
  const asked = backend.calls.filter(({ channel }) => channel === 'app:show-save-dialog');
  expect([asked.length, dialogs.get()]).toEqual([1, []]);
});
