import { expect, test } from 'vitest';
import { client, voiceState } from '../../dev/world';
import type { VoiceState } from '../backend/voice';
import { LocalAudioSender } from './localAudio';
import { microphoneStatus } from './voice';

test.each<[Partial<VoiceState>, string]>([
  [{}, 'open'],
  [{ talking: true }, 'talking'],
  [{ talking: true, whisperHeld: true }, 'whispering'],
  [{ pushToTalk: true }, 'waiting-for-key'],
  [{ pushToTalk: true, pttHeld: true }, 'open'],
  [{ muted: true, pushToTalk: true }, 'muted'],
  [{ muted: true, deafened: true }, 'deafened'],
  // The tab in front is muted, and yet somebody hears every word.
  [{ muted: true, micElsewhereActive: true }, 'elsewhere'],
  [{ audioErrorKind: 'microphone' }, 'failed'],
  [{ audioErrorKind: 'loudspeaker' }, 'open'],
])('microphone %j', (part, status) => {
  expect(microphoneStatus({ ...voiceState, ...part }, { front: true, behind: true })).toBe(status);
});

test.each([
  [{}, { front: false, behind: true }, 'idle'],
  [{ micElsewhereActive: true }, { front: false, behind: true }, 'elsewhere'],
  [{ micElsewhereActive: true }, { front: false, behind: false }, 'idle'],
  [{ micElsewhereActive: true }, { front: true, behind: true }, 'open'],
])('microphone %j with connections %j', (part, connected, status) => {
  expect(microphoneStatus({ ...voiceState, ...part }, connected)).toBe(status);
});

test('the volume of a person does not stay with the number that somebody else gets later', () => {
  const told: string[] = [];
  const sender = new LocalAudioSender((id, { volume, muted }) => told.push(`${id} ${volume} ${muted}`));
  const wishes = { quiet: { volume: 50, muted: false } };
  const person = (clid: number, uid: string) => client(clid, 1, uid, [], { uid });
  sender.update([person(5, 'quiet'), person(6, 'other')], wishes);
  sender.update([person(5, 'quiet')], wishes);
  sender.update([person(5, 'other'), person(7, 'quiet')], wishes);
  expect(told).toEqual(['5 50 false', '5 100 false', '7 50 false']);
});
