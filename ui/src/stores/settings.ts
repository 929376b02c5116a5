import type { WhisperHold } from '../backend/voice';
import { Store } from './store';

// How loud the user wants to hear somebody.
export interface LocalAudio {
  volume: number; // percent
  muted: boolean;
}

export interface Binding {
  action: string;
  binding: string;
}

// What the pages remember themselves, because the backend forgets it when the program ends.
export interface Settings {
  language: string | null; // null = the system's
  colorScheme: 'dark' | 'light';
  firstStartDone: boolean;
  nickname: string;
  lastAddress: string;
  people: Record<string, LocalAudio>; // by unique id
  pushToTalkKey: string;
  hotkeys: Binding[];
  whisperHolds: WhisperHold[];
  recordingExplained: boolean;
}

const defaults: Settings = {
  language: null,
  colorScheme: 'dark',
  firstStartDone: false,
  nickname: '',
  lastAddress: '',
  people: {},
  pushToTalkKey: '',
  hotkeys: [],
  whisperHolds: [],
  recordingExplained: false,
};
const storageKey = 'kq.settings';

function read(): Settings {
  try {
    return { ...defaults, ...(JSON.parse(localStorage.getItem(storageKey) ?? '{}') as Partial<Settings>) };
  } catch {
    return defaults;
  }
}

export const settings = new Store<Settings>(typeof localStorage === 'undefined' ? defaults : read());

export function changeSettings(part: Partial<Settings>): void {
  settings.change(part);
  localStorage.setItem(storageKey, JSON.stringify(settings.get()));
}

// Another window has changed something.
if (typeof window !== 'undefined') {
  window.addEventListener('storage', ({ key }) => key === storageKey && settings.set(read()));
}
