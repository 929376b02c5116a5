import { onEvent, quietly, request } from '../backend/backend';
import type { VoiceState } from '../backend/voice';
import { Store } from './store';

// Null until the backend has told how the microphone stands.
export const voice = new Store<VoiceState | null>(null);

let started = false;

export function startVoice(): void {
  if (started) return;
  started = true;
  onEvent('voice:on-state-changed', (state) => voice.set(state));
  quietly(request('voice:get-state').then((state) => voice.get() ?? voice.set(state)));
}

export async function setMuted(muted: boolean): Promise<void> {
  voice.set(await request('voice:set-muted', muted));
}

export async function setDeafened(deafened: boolean): Promise<void> {
  voice.set(await request('voice:set-deafened', deafened));
}

export type MicrophoneStatus =
  | 'unknown'
  | 'idle'
  | 'failed'
  | 'muted'
  | 'deafened'
  | 'elsewhere'
  | 'talking'
  | 'whispering'
  | 'open'
  | 'waiting-for-key';

// Whether only those hear him whom he has chosen, by holding a key or until he takes it back.
const isWhisper = ({ whisperHeld, whisperLists, microphoneConnectionId }: VoiceState): boolean =>
  whisperHeld || whisperLists.some(({ connectionId }) => connectionId === microphoneConnectionId);

// What becomes of a word that the user says now, with the tab in front and any behind it connected or not.
export function microphoneStatus(
  state: VoiceState | null,
  connected: { front: boolean; behind: boolean; isSilenced?: boolean }, // where he is he may not talk
): MicrophoneStatus {
  if (!state) return 'unknown';
  if (state.micElsewhereActive && (connected.front || connected.behind)) return 'elsewhere';
  if (!connected.front) return 'idle';
  if (state.deafened) return 'deafened';
  if (state.muted) return 'muted';
  if (connected.isSilenced && !isWhisper(state)) return 'idle';
  if (state.talking) return isWhisper(state) ? 'whispering' : 'talking';
  // Trouble with the loudspeaker closes no microphone.
  if (state.audioErrorKind === 'microphone') return 'failed';
  return state.pushToTalk && !state.pttHeld ? 'waiting-for-key' : 'open';
}
