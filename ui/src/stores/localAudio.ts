import { send } from '../backend/backend';
import { type LocalAudio, type Settings, settings } from './settings';

// The user can choose how loud they hear each person. This is stored by the person's unique id, because their
// client number changes with each login. The backend applies it to the current client number.

const usual: LocalAudio = { volume: 100, muted: false };

export function isMutedForMe({ people }: Settings, uid?: string | null): boolean {
  const audio = people[uid ?? ''];
  return audio?.muted === true || audio?.volume === 0;
}

export function startLocalAudio(): void {
  let told: Record<string, LocalAudio> = {};
  const tell = () => {
    const { people } = settings.get();
    for (const uniqueId of new Set([...Object.keys(told), ...Object.keys(people)])) {
      const { volume, muted } = people[uniqueId] ?? usual;
      const before = told[uniqueId] ?? usual;
      if (volume !== before.volume || muted !== before.muted)
        send('voice:set-client-local-audio', { uniqueId, volume, muted });
    }
    told = people;
  };
  settings.subscribe(tell);
  tell();
}
