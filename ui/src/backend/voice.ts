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

// A whisper list: on this server, only these people and channels hear the user.
export interface WhisperList extends Audience {
  connectionId: string;
}

export interface Microphone {
  muted: boolean;
  deafened: boolean;
  micElsewhereActive: boolean;
  opensWithSound: boolean; // turning the sound on also opens the microphone
  microphoneConnectionId?: string; // the server that hears the user; absent = none
}

export interface VoiceState extends Microphone {
  talking: boolean;
  voiceActivation: boolean;
  pushToTalk: boolean;
  pttHeld: boolean;
  // Whether the program gets key presses while another program has the focus. If not, only `desktopShortcuts`
  // work then.
  keysEverywhere: boolean;
  // Global shortcuts that the desktop watches for the program. Each property is the name of an action:
  // 'push-to-talk', the action of a hotkey or the id of a whisper. Its value is the name of the key for this
  // action. null = the desktop does not support global shortcuts.
  desktopShortcuts: Record<string, string> | null;
  isGnome: boolean; // GNOME opens no settings for the keys of `desktopShortcuts` when a program asks for them
  desktopShortcutsRefused: boolean; // the desktop has asked the user for these keys, and they have said no
  whisperHeld: boolean;
  // The people and channels that hear the user while a whisper key is held. null = no such key is held.
  whisperReaches: Audience | null;
  nativeVoice: boolean;
  inputDeviceId: string;
  outputDeviceId: string;
  masterVolume: number; // percent
  activationThreshold: number | null;
  whisperTarget: WhisperTarget | null;
  whisperLists: WhisperList[]; // on a server without a list, the user's whole channel hears them
  // People who are whispering to the user from channels that the user cannot see.
  strangers: { connectionId: string; nickname: string; uniqueId: string }[];
  audioErrorWords: Words;
  // The device that has failed: 'microphone' or 'loudspeaker'. With any other value, no device has failed,
  // and `audioErrorWords` is only a hint for the user.
  audioErrorKind: string;
}

export interface AudioDevice {
  id: string;
  name: string;
  driver: string;
  isDefault: boolean;
  lacksMicrophone?: boolean; // a Bluetooth headset whose microphone cannot be used now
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
  waiting: boolean; // a recording has ended, but its file is not saved yet
  // The recording can no longer be written to the disk. It would be lost if the program ended.
  inMemoryOnly: boolean;
  whyInMemory: Words;
}

export interface WhisperHold {
  id: string;
  binding: string;
  label: string;
  targetCount: number;
  targetUids: string[];
  names?: Record<string, string>; // the names that the people had when the user chose them, by unique id
  targetChannelIds: number[];
  toChosen?: boolean; // the whisper also reaches the people whom a plugin has chosen last
  // The unique id of the server that has the channels in `targetChannelIds`. It is missing if the user was on no
  // server when they saved the key.
  server?: string;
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
    // Tells the backend whether the user is choosing a new hotkey. During this time, pressed keys trigger no
    // actions.
    'voice:choose-key': [{ isChoosing: boolean }, null];
    'voice:set-held-keys': [{ held: string[]; isLost?: boolean }, null];
    // The user has triggered a hotkey for the microphone or the sound, by a key or by a click (`isClick`).
    'voice:press-sound-key': [{ action: string; time: number; isClick?: boolean }, null];
    // Tells the backend where the keyboard focus is. `isInFrame`: the focus is in an iframe with a foreign
    // page. `written` lists the hotkeys whose keys would type text into the focused field. The backend must
    // not trigger the actions of these hotkeys.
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
    // The user has pressed a hotkey, but no page has received the key, for example because another program
    // has the focus. `isDone`: the backend has already carried out the action. `time` is in milliseconds
    // since 1970.
    'voice:on-hotkey-action': { action: string; isDone: boolean; time: number };
    'voice:on-long-sleep': null;
    'voice:on-closed-after-sleep': null;
    'voice:on-recording-changed': RecordingState;
    'voice:on-whisper-error': { code: string; words: Words; targetCount: number };
  }
}
