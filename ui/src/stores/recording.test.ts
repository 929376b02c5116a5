import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('a take is stored once, however often the user says stop', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  const { startRecording, stopRecording } = await import('./recording');
  const { dialogs } = await import('./dialogs');
  const state = {
    recording: false,
    seconds: 0,
    mostSeconds: 1800,
    waiting: true,
    inMemoryOnly: false,
    whyInMemory: '',
  };
  backend.answers['voice:is-recording'] = backend.answers['voice:finish-recording'] = () => state;
  backend.answers['app:show-save-dialog'] = () => '/home/mira/take.wav';
  await Promise.all([stopRecording(), stopRecording(), startRecording()]);
  const asked = backend.calls.filter(({ channel }) => channel === 'app:show-save-dialog');
  expect([asked.length, dialogs.get()]).toEqual([1, []]);
});

test('that a take would be lost is said for as long as it is true', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  const { findRecording } = await import('./recording');
  const { notices } = await import('./dialogs');
  findRecording();
  const said = (recording: boolean, inMemoryOnly: boolean) => {
    const why = { whyInMemory: inMemoryOnly ? 'The disk is read-only' : '' };
    const state = { recording, seconds: 9, mostSeconds: 1800, waiting: !recording, inMemoryOnly, ...why };
    backend.emit('voice:on-recording-changed', state);
    return notices.get().length;
  };
  expect([said(true, true), said(true, false)]).toEqual([1, 0]); // there is room again
  expect([said(true, true), said(false, true), said(false, false)]).toEqual([1, 0, 0]); // a dialog asks where to
});
