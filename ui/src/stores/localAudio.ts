import { send } from '../backend/backend';
import { type LocalAudio, settings } from './settings';

// How loud the user hears somebody belongs to the person: the backend knows him by whatever number he has now.

const usual: LocalAudio = { volume: 100, muted: false };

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
