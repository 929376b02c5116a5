import type { ViewPreferences } from '../backend/app';
import { onEvent, request } from '../backend/backend';
import type { WhisperHold } from '../backend/voice';
import { languages } from '../texts';
import { run } from './dialogs';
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

// What the pages remember. The backend keeps it beside the view preferences, and tells every window of a change.
export interface Settings {
  language: string | null; // null = the system's
  colorScheme: 'dark' | 'light';
  firstStartDone: boolean;
  nickname: string;
  lastAddresses: string[]; // the latest first
  greetingsRead: Record<string, number>; // what he has put away, by the server's address; see markOf
  accountShownAt: string[]; // those of them that were told of the forum account
  people: Record<string, LocalAudio>; // by unique id
  pushToTalkKey: string;
  hotkeys: Binding[];
  whisperHolds: WhisperHold[];
  desktopShortcuts: boolean; // the desktop is asked to watch the keys above, where nobody else may
  recordingExplained: boolean;
  activityExplained: boolean;
  loadsPreviews: boolean; // of links and pictures that others have written, without asking
  previewsExplained: boolean;
  eventSounds: boolean;
  eventVolume: number; // percent
  closing: 'ask' | 'hide' | 'quit'; // what the cross of the main window does while the user is on a server
  awayEverywhere: boolean; // as last chosen: "I am back" stands in two windows
  treeWidth: number; // of the main window's parts, in pixels; 0 = as they come
  infoWidth: number;
  shareHeight: number; // of a screen that the user shows, at most
  shareRate: number; // pictures a second
  shareSound: boolean; // what all other programs play goes along, also with a single window
  shareKeeps: string; // "size" or "motion", when the way is too narrow for both
  camera: string; // the one that he showed last, as the browser calls it
  channelLifetime: string; // of the channel that the user made last
}

const defaults: Settings = {
  language: null,
  colorScheme: 'dark',
  firstStartDone: false,
  nickname: '',
  lastAddresses: [],
  greetingsRead: {},
  accountShownAt: [],
  people: {},
  pushToTalkKey: '',
  hotkeys: [],
  whisperHolds: [],
  desktopShortcuts: false,
  recordingExplained: false,
  activityExplained: false,
  loadsPreviews: false,
  previewsExplained: false,
  eventSounds: true,
  eventVolume: 70,
  closing: 'ask',
  awayEverywhere: false,
  treeWidth: 0,
  infoWidth: 0,
  shareHeight: 1080,
  shareRate: 30,
  shareSound: false,
  shareKeeps: 'size',
  camera: '',
  channelLifetime: '',
};

export const settings = new Store<Settings>(defaults);

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

// What fits the shape. The file may be damaged, or have been written by hand.
export function readSettings(stored: object): Settings {
  const found = (Object.entries(stored) as [keyof Settings, unknown][]).filter(([name, value]) => {
    const usual = defaults[name];
    if (name === 'language') return languages.some(({ code }) => code === value);
    return Array.isArray(usual)
      ? Array.isArray(value)
      : isRecord(usual)
        ? isRecord(value)
        : typeof value === typeof usual;
  });
  const read = { ...defaults, ...(Object.fromEntries(found) as Partial<Settings>) };
  const isBinding = (each: unknown) => isRecord(each) && typeof each.binding === 'string';
  return {
    ...read,
    lastAddresses: read.lastAddresses.filter((each) => typeof each === 'string'),
    people: Object.fromEntries(
      Object.entries(read.people)
        .filter(([, audio]) => isRecord(audio) && Number.isFinite(audio.volume))
        .map(([uid, { volume, muted }]) => [uid, { volume, muted: muted === true }]),
    ),
    hotkeys: read.hotkeys.filter(isBinding),
    whisperHolds: read.whisperHolds.filter(
      (each) => isBinding(each) && Array.isArray(each.targetUids) && Array.isArray(each.targetChannelIds),
    ),
  };
}

// While changes of ours are on their way, news of the earlier ones would take back the later.
let onTheirWay = 0;
const take = (preferences: object) => void (onTheirWay || settings.set(readSettings(preferences)));

export function changeSettings(part: Partial<Settings>): void {
  settings.change(part);
  onTheirWay++;
  run(
    request('app:patch-view-preferences', part)
      .finally(() => onTheirWay--)
      .then(take),
  );
}

// Before anything is drawn: the language and the colours are among them.
export async function startSettings(): Promise<void> {
  onEvent('app:on-view-preferences-changed', take);
  const stored = await request('app:get-view-preferences');
  const old = 'firstStartDone' in stored ? null : fromOldStorage();
  take({ ...stored, ...old });
  if (old) changeSettings(settings.get());
}

// Before, they lay in the browser's own storage, which loses the last changes in a crash.
function fromOldStorage(): Partial<Settings & ViewPreferences> | null {
  try {
    const old = JSON.parse(localStorage.getItem('kq.settings') ?? 'null') as unknown;
    if (!isRecord(old)) return null;
    return { ...old, lastAddresses: old.lastAddress ? [old.lastAddress as string] : [] };
  } catch {
    return null;
  }
}
