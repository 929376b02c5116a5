import { expect, test, vi } from 'vitest';
import { message, playBackend } from '../../../dev/playedBackend';
import * as world from '../../../dev/world';

test('a message in a channel has a sound unless it is being read, a private one always', async () => {
  const backend = playBackend();
  let isInFront = true;
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => isInFront, hidden: false, addEventListener: () => {} });
  const { connections, startServers } = await import('../../stores/servers');
  const { followSoundEvents } = await import('./soundEvents');
  startServers();
  const played: string[] = [];
  followSoundEvents((key) => played.push(key));
  await vi.waitFor(() => expect(connections.get().active?.tree.self.get()?.name).toBe('Mira'));
  const { chat, id: connectionId } = connections.get().active!;
  const soundOf = (channel: string, isOwn = false) => {
    played.length = 0;
    backend.emit('chat:on-message', { ...message('hi', channel, 'Ana', isOwn, 1_000), connectionId });
    return played.join();
  };

  const { active } = chat.state.get();
  expect(active).toMatch(/^ch-/);
  expect([soundOf(active), soundOf(active, true), soundOf('ch-99')]).toEqual([
    '',
    'message.sent',
    'message.received',
  ]);
  chat.open('pm-uid-ana');
  expect([soundOf('pm-uid-ana'), soundOf(active)]).toEqual(['message.received', 'message.received']);
  chat.open(active);
  isInFront = false;
  expect(soundOf(active)).toBe('message.received');
});

test('the sounds of each server are counted on their own, so a busy one does not silence the others', async () => {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true, hidden: false, addEventListener: () => {} });
  const { serverById, startServers } = await import('../../stores/servers');
  const { followSoundEvents } = await import('./soundEvents');
  startServers();
  await vi.waitFor(() => expect(serverById('c2')?.tree.self.get()).toBeTruthy());
  const sources = new Set<string | undefined>();
  followSoundEvents((_, source) => sources.add(source));
  for (const connectionId of ['c1', 'c2'])
    backend.emit('connection:on-sound-event', { connectionId, key: 'user.joined' });
  expect(sources.size).toBe(2);
});

test('nobody can make the program talk all the time', async () => {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true, hidden: false, addEventListener: () => {} });
  const { serverById, startServers } = await import('../../stores/servers');
  const { settings } = await import('../../stores/settings');
  const { followSoundEvents } = await import('./soundEvents');
  startServers();
  await vi.waitFor(() => expect(serverById('c2')?.tree.self.get()).toBeTruthy());
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] });
  const played: string[] = [];
  followSoundEvents((key) => played.push(key));
  const soundsOf = (seconds: number, act = () => {}) => {
    played.length = 0;
    act();
    vi.advanceTimersByTime(seconds * 1000);
    return played.join();
  };

  const record = (isOn: boolean) => () =>
    backend.emit('connection:on-tree-patched', {
      connectionId: 'c1',
      changed: [world.client(2, 2, 'Jonas', isOn ? ['recording'] : [])],
      removed: [],
    });
  expect([true, false, true, false, true].map((isOn) => soundsOf(1, record(isOn)))).toEqual([
    'recording.active',
    ...['', '', '', ''],
  ]);
  expect(soundsOf(14)).toBe('');
  expect(soundsOf(2), 'the recording that is still going on').toBe('recording.active');
  soundsOf(1, record(false));
  soundsOf(1, record(true));
  expect(soundsOf(20, record(false))).toBe('');

  const whisper = (clientId: number) => () =>
    backend.emit('connection:on-talking-changed', {
      ...{ connectionId: 'c1', clientId },
      ...{ talking: true, whispering: true },
    });
  settings.change({ people: { 'uid/2=': { volume: 100, muted: true } } });
  expect([2, 3].map((id) => soundsOf(1, whisper(id)))).toEqual(['', 'whisper.received']);
  vi.useRealTimers();
});
