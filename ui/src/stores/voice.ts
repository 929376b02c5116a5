import { onEvent, quietly, request } from '../backend/backend';
import type { Audience, VoiceState } from '../backend/voice';
import { Store } from './store';

// The state of the microphone and the sound. null = the backend has not sent it yet.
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
  | 'offline'
  | 'idle'
  | 'unheard'
  | 'failed'
  | 'muted'
  | 'deafened'
  | 'elsewhere'
  | 'talking'
  | 'whispering'
  | 'open'
  | 'waiting-for-key';

// The people and channels that hear the user, if the user whispers or speaks only to chosen people. undefined
// = everybody in the channel hears the user.
const audience = ({
  whisperReaches,
  whisperLists,
  microphoneConnectionId,
}: VoiceState): Audience | undefined =>
  whisperReaches ?? whisperLists.find(({ connectionId }) => connectionId === microphoneConnectionId);

const isEmpty = ({ clientIds, channelIds }: Audience): boolean => clientIds.length + channelIds.length === 0;

// Returns the state of the microphone, as the window shows it. `connected.front` is true if the server in the
// active tab is connected, and `connected.behind` if a server in any other tab is connected.
export function microphoneStatus(
  state: VoiceState | null,
  // `isSilenced`: the user has no right to talk in their channel
  connected: { front: boolean; behind: boolean; isSilenced?: boolean },
): MicrophoneStatus {
  if (!state) return 'unknown';
  if (state.micElsewhereActive && (connected.front || connected.behind)) {
    const whisper = state.whisperReaches;
    if (whisper && isEmpty(whisper)) return 'unheard';
    return whisper && state.talking ? 'whispering' : 'elsewhere';
  }
  if (!connected.front) return 'offline';
  if (state.deafened) return 'deafened';
  if (state.muted) return 'muted';
  const only = audience(state);
  if (connected.isSilenced && !only) return 'idle';
  if (only && isEmpty(only)) return 'unheard';
  if (state.talking) return only ? 'whispering' : 'talking';
  // `audioErrorKind` may also be an error of the loudspeaker, which does not affect the microphone.
  if (state.audioErrorKind === 'microphone') return 'failed';
  return state.pushToTalk && !state.pttHeld ? 'waiting-for-key' : 'open';
}
