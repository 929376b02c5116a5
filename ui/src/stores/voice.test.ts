import { expect, test } from 'vitest';
import { voiceState } from '../../dev/world';
import { isPressed } from '../actions/talkKeys';
import type { VoiceState } from '../backend/voice';
import { microphoneStatus } from './voice';

test.each<[Partial<VoiceState>, string]>([
  [{}, 'open'],
  [{ talking: true }, 'talking'],
  [{ talking: true, whisperReaches: { clientIds: [], channelIds: [4] } }, 'whispering'],
  [{ talking: true, whisperReaches: { clientIds: [], channelIds: [] } }, 'unheard'],
  [{ whisperLists: [{ connectionId: 'c1', clientIds: [], channelIds: [] }] }, 'unheard'],
  [{ talking: true, whisperLists: [{ connectionId: 'c1', clientIds: [2], channelIds: [] }] }, 'whispering'],
  [{ talking: true, whisperLists: [{ connectionId: 'c2', clientIds: [2], channelIds: [] }] }, 'talking'],
  [{ pushToTalk: true }, 'waiting-for-key'],
  [{ pushToTalk: true, pttHeld: true }, 'open'],
  [{ muted: true, pushToTalk: true }, 'muted'],
  [{ muted: true, deafened: true }, 'deafened'],
  // The server in the active tab does not hear the user, but a server in another tab does.
  [{ micElsewhereActive: true }, 'elsewhere'],
  [
    { micElsewhereActive: true, talking: true, whisperReaches: { clientIds: [2], channelIds: [] } },
    'whispering',
  ],
  [{ micElsewhereActive: true, whisperReaches: { clientIds: [], channelIds: [] } }, 'unheard'],
  [{ audioErrorKind: 'microphone' }, 'failed'],
  [{ audioErrorKind: 'loudspeaker' }, 'open'],
])('microphone %j', (part, status) => {
  expect(
    microphoneStatus({ ...voiceState, microphoneConnectionId: 'c1', ...part }, { front: true, behind: true }),
  ).toBe(status);
});

test.each([
  [{}, { front: false, behind: true }, 'offline'],
  [{ micElsewhereActive: true }, { front: false, behind: true }, 'elsewhere'],
  [{ micElsewhereActive: true }, { front: false, behind: false }, 'offline'],
  // The microphone is on for a server in another tab. The connection to that server was lost and is being
  // restored. As soon as it works again, people there hear the user.
  [{ micElsewhereActive: true }, { front: true, behind: false }, 'elsewhere'],
  [{}, { front: true, behind: true }, 'open'],
  [{}, { front: true, behind: false, isSilenced: true }, 'idle'],
])('microphone %j with connections %j', (part, connected, status) => {
  expect(microphoneStatus({ ...voiceState, ...part }, connected)).toBe(status);
});

test.each([
  ['f8', 'f8', true],
  ['f8', 'shift+f8', true],
  ['ctrl+f8', 'f8', false],
  ['ctrl+f8', 'ctrl+alt+f8', true],
  ['controlleft', 'controlleft', true],
  ['', null, false],
])('binding "%s" with "%s" pressed: %s', (binding, pressed, is) => {
  expect(isPressed(binding, pressed)).toBe(is);
});
