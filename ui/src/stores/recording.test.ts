import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

test('a recording is stored once, however often the user clicks "stop"', async () => {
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
  // The file name contains the seconds, because the next recording may be stored within the same minute.
  expect(asked[0]!.payload).toMatchObject({
    defaultPath: expect.stringMatching(/^Talvori-KQ-\d{4}(-\d\d){5}\.wav$/),
  });
});

test('the warning that a recording would be lost stays as long as that is true', async () => {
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
  // The warning disappears when the recording can be written to the disk again.
  expect([said(true, true), said(true, false)]).toEqual([1, 0]);
  // The warning also disappears when the recording ends, because a dialog then asks where to store it.
  expect([said(true, true), said(false, true), said(false, false)]).toEqual([1, 0, 0]);
});

test('the user is told that a server does not show their recording, after two requests to the server', async () => {
  vi.resetModules();
  vi.useFakeTimers();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  const { connections, startServers } = await import('./servers');
  startServers();
  await vi.advanceTimersByTimeAsync(1000);
  backend.emit('connection:on-state-changed', { connectionId: 'c2', state: 'reconnecting' });
  const { findRecording } = await import('./recording');
  const { notices } = await import('./dialogs');
  findRecording();
  await vi.advanceTimersByTimeAsync(1000);
  const self = connections.get().active!.tree.self.get()!;
  const record = async (takenAt: number) => {
    let asked = 0;
    backend.answers['connection:set-recording'] = ({ connectionId, recording }) => {
      if (connectionId === 'c1' && recording && ++asked === takenAt) show(['self', 'recording']);
      return { recording };
    };
    const show = (flags: typeof self.flags) =>
      backend.emit('connection:on-tree-patched', {
        connectionId: 'c1',
        changed: [{ ...self, flags }],
        removed: [],
      });
    const state = { seconds: 0, mostSeconds: 1800, waiting: false, inMemoryOnly: false, whyInMemory: '' };
    backend.emit('voice:on-recording-changed', { ...state, recording: true });
    await vi.advanceTimersByTimeAsync(12_000);
    const told = notices.get().length;
    backend.emit('voice:on-recording-changed', { ...state, recording: false });
    show(['self']);
    await vi.advanceTimersByTimeAsync(60_000);
    return [asked, told];
  };
  expect(await record(1)).toEqual([1, 0]);
  expect(await record(2)).toEqual([2, 0]);
  expect(await record(3)).toEqual([2, 1]);
});
