import { errorText, onEvent, quietly, request } from '../../backend/backend';
import { settings } from '../../stores/settings';
import { watchCrowds } from '../../stores/watchCrowds';
import { currentLanguage } from '../../texts';
import type { SoundPack } from './channels';

// The sound packs that come with the program. `scripts/speak.mjs` creates them in German, English, Spanish
// and Italian.
export const spokenPacks = ['speech', 'speech_female', 'speech_male'] as const;
const spokenLanguages = ['de', 'en', 'es', 'it'];

const longestSound = 60_000; // milliseconds; the voice engine has the same limit for WAV files

export function soundFile(installed: SoundPack | undefined, key: string): string | undefined {
  if (!installed) {
    const language = currentLanguage();
    return `${spokenLanguages.includes(language) ? language : 'en'}/${key}.wav`;
  }
  // The search for the event's name ignores upper and lower case, because imported packs may write it
  // differently.
  const { files } = installed;
  return (
    files[key] ?? Object.entries(files).find(([event]) => event.toLowerCase() === key.toLowerCase())?.[1]
  );
}

export const packFile = (id: string, file: string): string =>
  `fnm-soundpack://localhost/imported/${[id, ...file.split('/')].map(encodeURIComponent).join('/')}`;

export async function playSound(
  id: string,
  installed: SoundPack | undefined,
  key: string,
  turn: 'next' | 'now' = 'now',
): Promise<void> {
  const file = soundFile(installed, key);
  const volume = settings.get().eventVolume / 100;
  if (!file || !volume) return;
  try {
    // If the pack was deleted or is not loaded yet, the first built-in pack plays the sound.
    const isThere = installed || (spokenPacks as readonly string[]).includes(id);
    await request('voice:play-local-sound', { packId: isThere ? id : spokenPacks[0], file, volume, turn });
  } catch (error) {
    if (!installed) throw error;
    // The backend plays only WAV files. The page's browser plays all others.
    const sound = new Audio(packFile(id, file));
    sound.volume = volume;
    await sound.play().catch(() => Promise.reject(error));
    setTimeout(() => sound.pause(), longestSound);
  }
}

// For each event, the other events that may have caused it. For example, the microphone is muted when the
// user becomes "away". If the sound of the cause was just played, the event itself has no sound, because
// users cannot understand two announcements at once.
const causes: Record<string, string[]> = {
  'sound.muted': ['away_activated'],
  'microphone.muted': ['away_activated'],
  'sound.activated': ['away_deactivated'],
  'microphone.activated': ['away_deactivated'],
  'channel.joined': ['channel.created'],
  'group.channel.changed.self': ['channel.created', 'channel.joined', 'channel.kicked', 'user.moved.self'],
};

// Plays the sound of an event. `source` is the channel or person that causes it: if one source causes too many
// events, the others are still heard.
export type Play = (key: string, source?: string) => void;

// Returns the function that plays the sound of an event, from the pack that the user has chosen.
export function startEventSounds(): Play {
  let pack: { id: string; installed?: SoundPack } = { id: spokenPacks[0] };
  const take = async ({ id }: { id: string }) => {
    const installed = await request('soundpack:list-imported');
    pack = { id, installed: installed.find((each) => each.id === id) };
  };
  const read = () => quietly(request('soundpack:get-active').then(take));
  onEvent('soundpack:on-active-changed', (active) => quietly(take(active)));
  window.addEventListener('focus', read); // the user may have changed or removed the pack's folder
  read();

  // Events that the user causes, such as muting. They are always announced at once, so that the last
  // announcement is always right.
  const own = /^(microphone|sound|recording\.st)/;
  const together = 1_000; // ms in which the same event is announced only once, even if fifty people leave
  const latest = new Map<string, number>();
  const isTooMuch = watchCrowds();
  return (key, source = '') => {
    const now = performance.now();
    const isOwn = own.test(key);
    const isSaid = [...(isOwn ? [] : [key]), ...(causes[key] ?? [])].some(
      (each) => now - (latest.get(each) ?? -together) < together,
    );
    if (!settings.get().eventSounds || isSaid) return;
    const [kind] = /^user\.(joined|left|poked)/.exec(key) ?? [];
    if (kind && isTooMuch(`${kind} ${source}`)) return;
    latest.set(key, now);
    playSound(pack.id, pack.installed, key, isOwn ? 'now' : 'next').catch((error: unknown) => {
      console.warn(`sound of ${key}:`, errorText(error));
      read();
    });
  };
}
