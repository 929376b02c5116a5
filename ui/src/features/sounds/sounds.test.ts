import { beforeEach, expect, test, vi } from 'vitest';
import { voiceState } from '../../../dev/world';
import type { EventRecord } from '../../backend/backend';
import { followTransfers } from '../../stores/transfers';
import { soundFile, startEventSounds } from './play';
import { followSoundEvents } from './soundEvents';

let emit: (record: EventRecord) => void;
const heard: string[] = [];
const played: string[] = [];
const tell = (channel: string, arg: object) => {
  played.length = 0;
  emit({ channel, args: [{ connectionId: 'c1', ...arg }] });
  return played.join(' ');
};

beforeEach(() => {
  vi.stubGlobal('window', {
    addEventListener: () => {},
    kq: {
      on: (listener: typeof emit) => (emit = listener),
      ipc: (channel: string, payload: { file: string }) => {
        if (channel === 'voice:play-local-sound') heard.push(payload.file);
        return Promise.resolve(channel === 'soundpack:get-active' ? { id: 'speech' } : []);
      },
    },
  });
  if (!emit) followSoundEvents((key) => played.push(key));
});

test('each way to leave a server has exactly one sound', () => {
  const state = (now: string) => tell('connection:on-state-changed', { state: now });
  const notice = (reasonId: number | null) => tell('connection:on-disconnect-notice', { reasonId });
  expect([state('connected'), state('disconnected')], 'a page that is loaded anew').toEqual([
    '',
    'connection.disconnected',
  ]);
  expect([state('connecting'), state('error')]).toEqual(['', 'connection.refused']);
  for (const [reason, sound] of [
    [5, 'server.kicked'],
    [6, 'connection.banned'],
    [11, 'connection.disconnected'],
    [null, 'connection.disconnected.timeout'],
  ] as const) {
    expect([state('connecting'), state('connected'), state('connected')]).toEqual([
      '',
      'connection.connected',
      '',
    ]);
    expect([notice(reason), state('reconnecting'), notice(null), state('error')]).toEqual([
      sound,
      '',
      '',
      '',
    ]);
  }
  state('connected');
  expect(state('disconnected')).toBe('connection.disconnected');
});

test('muting the sound also mutes the microphone, with a single announcement', () => {
  const voice = (part: object) => tell('voice:on-state-changed', { ...voiceState, ...part });
  expect(voice({})).toBe('');
  expect(voice({ muted: true })).toBe('microphone.muted');
  expect(voice({ talking: true })).toBe('microphone.activated');
  expect(voice({ muted: true, deafened: true })).toBe('sound.muted');
  expect(voice({})).toBe('sound.activated');
  tell('connection:on-connections-changed', { activeConnectionId: 'c2', microphone: { deafened: true } });
  expect(voice({ deafened: true }), 'away on the server in the next tab').toBe('');
  expect(voice({})).toBe('sound.activated');
});

test('a whisper is announced, not every word of it', () => {
  const talk = (clientId: number, whispering: boolean) =>
    tell('connection:on-talking-changed', { clientId, talking: whispering, whispering });
  expect([talk(7, true), talk(7, false), talk(7, true), talk(8, true)]).toEqual([
    'whisper.received',
    '',
    '',
    'whisper.received',
  ]);
});

test('one action of the user causes one announcement', () => {
  const play = startEventSounds();
  const steps = 'away_activated sound.muted channel.created channel.joined group.channel.changed.self';
  for (const key of [...steps.split(' '), 'message.received', 'message.received']) play(key);
  expect(heard).toEqual(
    ['away_activated', 'channel.created', 'message.received'].map((key) => `de/${key}.wav`),
  );
});

test('the last announcement about the microphone is true, however quickly it is switched', () => {
  const play = startEventSounds();
  heard.length = 0;
  for (const key of ['microphone.muted', 'microphone.activated', 'microphone.muted']) play(key);
  expect(heard.at(-1)).toBe('de/microphone.muted.wav');
});

test('where people come and go all the time, only the first three are announced until it is quiet for a minute', () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const play = startEventSounds();
  heard.length = 0;
  const after = (seconds: number, key: string, source?: string) => {
    vi.advanceTimersByTime(seconds * 1000);
    play(key, source);
  };
  for (const key of ['user.joined', 'user.joined.connect', 'user.joined', 'user.joined']) after(5, key);
  after(5, 'user.left');
  after(50, 'user.joined');
  expect(heard).toEqual(['joined', 'joined.connect', 'joined', 'left'].map((key) => `de/user.${key}.wav`));
  after(60, 'user.joined');
  for (let i = 0; i < 5; i++) after(30, 'user.joined');
  expect(heard.slice(4), 'two in a minute are no crowd').toHaveLength(6);
  for (let i = 0; i < 5; i++) after(5, 'user.joined');
  heard.length = 0;
  after(5, 'user.joined');
  after(5, 'user.joined', 'another channel');
  for (let i = 0; i < 5; i++) after(5, 'user.poked.self', 'troll');
  after(5, 'user.poked.self', 'friend');
  expect(heard, 'channels and people are counted separately').toEqual(
    ['joined', ...Array.from({ length: 4 }, () => 'poked.self')].map((key) => `de/user.${key}.wav`),
  );
  vi.useRealTimers();
});

test('many files are announced when the last ones arrive, and others at once', async () => {
  const arrives = async (id: number, direction = 'upload') => {
    const file = { id, direction, path: `/${id}`, bytesTransferred: 1, totalBytes: 1 };
    tell('connection:on-file-transfer-progress', { ...file, status: 'finished' });
    tell('connection:on-sound-event', { key: 'file.upload.finished' });
    await new Promise((done) => setTimeout(done, 100)); // the list of transfers follows with a short delay
    return played.length;
  };
  followTransfers(() => {});
  for (const id of [2, 3, 4])
    tell('connection:on-file-transfer-waiting', {
      id,
      direction: 'upload',
      path: `/${id}`,
      status: 'waiting',
    });
  expect(await arrives(3)).toBe(0);
  expect(await arrives(1, 'download')).toBe(1);
  expect(await arrives(4)).toBe(1); // although an older one still waits
});

test('sound packs may write event names in any letter case', () => {
  const pack = { id: 'x', name: 'x', files: { 'Channel.Joined': 'a.wav' } };
  expect(soundFile(pack, 'channel.joined')).toBe('a.wav');
  expect(soundFile(pack, 'user.left')).toBeUndefined();
});
