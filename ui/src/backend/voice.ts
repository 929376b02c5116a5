import type { Words } from '../texts';

export interface WhisperTarget {
  listId?: string;
  label?: string;
  nickname?: string;
  userId?: string;
  clientIds?: number[];
  channelIds?: number[];
}

export interface Audience {
  clientIds: number[];
  channelIds: number[];
}

// On this server nobody else hears the user.
export interface WhisperList extends Audience {
  connectionId: string;
}

export interface Microphone {
  muted: boolean;
  deafened: boolean;
  micElsewhereActive: boolean;
  microphoneConnectionId?: string; // who hears the user; absent = nobody
}

export interface VoiceState extends Microphone {
  talking: boolean;
  voiceActivation: boolean;
  pushToTalk: boolean;
  pttHeld: boolean;
  keysEverywhere: boolean; // false = talk keys work in the program's own windows, and as the next line says
  // Keys that the desktop watches for the program, in its words, by what they do: 'push-to-talk', an action, a
  // whisper. null = it watches none for programs.
  desktopShortcuts: Record<string, string> | null;
  whisperHeld: boolean;
  whisperReaches: Audience | null; // who hears the whisper that is held, now; null = none is
  nativeVoice: boolean;
  inputDeviceId: string;
  outputDeviceId: string;
  activationThreshold: number | null;
  whisperTarget: WhisperTarget | null;
  whisperLists: WhisperList[]; // on all other servers his whole channel hears the user
  strangers: { connectionId: string; nickname: string; uniqueId: string }[]; // they whisper from out of view
  audioErrorWords: Words;
  audioErrorKind: string; // 'microphone' or 'loudspeaker'; else it only says something
}

export interface AudioDevice {
  id: string;
  name: string;
  driver: string;
  isDefault: boolean;
  lacksMicrophone?: boolean; // a loudspeaker by Bluetooth: it may have one that the system does not use
}

export type VoiceActivationMode = 'volume-gate' | 'hybrid' | 'automatic';

export interface AudioPreferences {
  inputDeviceId: string;
  outputDeviceId: string;
  inputDeviceName: string;
  outputDeviceName: string;
  captureBackend: string;
  playbackBackend: string;
  masterVolume: number;
  microphoneVolume: number;
  playbackBoost: number;
  voiceActivation: boolean;
  pushToTalk: boolean;
  activationThreshold: number;
  rnnoise: boolean;
  noiseSuppressionStrength: number;
  autoGain: boolean;
  echoCancellation: boolean;
  voiceActivationMode: VoiceActivationMode;
}

export interface RecordingState {
  recording: boolean;
  seconds: number;
  mostSeconds: number;
  waiting: boolean; // a finished take is not stored yet
  inMemoryOnly: boolean; // the disk takes no more of it: the end of the program would lose it
  whyInMemory: Words;
}

export interface WhisperHold {
  id: string;
  binding: string;
  label: string;
  targetCount: number;
  targetUids: string[];
  names?: Record<string, string>; // of these people, as they were called when they were chosen
  targetChannelIds: number[];
  toChosen?: boolean; // also to whom a plugin has chosen
  server?: string; // whose these channels are, by its unique id; absent in older keys: whichever hears the user
}

declare module './channels' {
  interface Requests {
    'voice:get-state': [null, VoiceState];
    'voice:set-muted': [boolean, VoiceState];
    'voice:set-deafened': [boolean, VoiceState];
    'voice:get-devices': [null, { inputs: AudioDevice[]; outputs: AudioDevice[] }];
    'voice:set-input-device': [{ id: string; name: string }, VoiceState];
    'voice:set-output-device': [{ id: string; name: string }, VoiceState];
    'voice:play-test-sound': [null, null];
    'voice:set-master-volume': [number, null];
    'voice:set-microphone-volume': [number, null];
    'voice:set-playback-boost': [number, null];
    'voice:set-noise-suppression-strength': [number, Ok];
    'voice:set-auto-gain': [boolean, Ok];
    'voice:set-echo-cancellation': [boolean, Ok];
    'voice:set-voice-activation': [{ enabled?: boolean; threshold?: number; pushToTalk?: boolean }, null];
    'voice:set-voice-activation-mode': [{ mode: VoiceActivationMode }, Ok];
    'voice:get-persisted-audio-preferences': [null, AudioPreferences];
    'voice:start-mic-level-test': [{ inputDeviceId?: string; inputDeviceName?: string }, null];
    'voice:stop-mic-level-test': [null, null];
    'voice:configure-ptt': [{ enabled: boolean; binding: string }, { backgroundCapable: boolean }];
    'voice:configure-hotkey-actions': [
      { actions: { id: string; binding: string }[] },
      { globalCapable: boolean },
    ];
    'voice:configure-whisper-holds': [{ holds: WhisperHold[] }, { backgroundCapable: boolean }];
    'voice:set-whisper-list': [WhisperList, null];
    'voice:set-client-local-audio': [
      { uniqueId: string; volume?: number; muted?: boolean; latencyMs?: number },
      null,
    ];
    'voice:use-desktop-shortcuts': [{ enabled: boolean }, null];
    'voice:open-desktop-shortcuts': [null, null]; // the desktop's settings, where the user chooses the keys
    'voice:choose-key': [{ isChoosing: boolean }, null]; // meanwhile none does anything
    'voice:set-held-keys': [{ held: string[]; isLost?: boolean }, null];
    // As in voice:on-hotkey-action, or by mouse.
    'voice:press-sound-key': [{ action: string; time: number; isClick?: boolean }, null];
    // Somebody else's page within this one hears the keys; those of these actions only write something.
    'voice:set-key-focus': [{ isInFrame: boolean; written: string[] }, null];
    'voice:start-recording': [null, RecordingState];
    'voice:finish-recording': [null, RecordingState];
    'voice:store-recording': [{ path: string }, null];
    'voice:stop-recording': [{ discard: true }, { empty: true }];
    'voice:is-recording': [null, RecordingState];
  }
  interface Events {
    'voice:on-state-changed': VoiceState;
    'voice:on-mic-level': { level: number };
    'voice:on-devices-changed': null;
    'voice:on-hotkey-action': { action: string; isDone: boolean; time: number }; // ms, by the wall clock
    'voice:on-long-sleep': null;
    'voice:on-closed-after-sleep': null;
    'voice:on-recording-changed': RecordingState;
    'voice:on-whisper-error': { code: string; words: Words; targetCount: number };
  }
}
