import { useRef, useState } from 'react';
import { request } from '../../backend/backend';
import type { AudioPreferences } from '../../backend/voice';
import { run } from '../../stores/dialogs';
import { useOnFocus } from '../useOnFocus';

// The audio preferences, which the backend stores. `change` shows a new value at once. Its parameter `work`
// is the request that stores this value.
export function useAudioPreferences() {
  const [preferences, setPreferences] = useState<AudioPreferences | null>(null);
  const changes = useRef(0);
  // Reads the preferences again when the window gets the focus. If the user changes a preference before the
  // answer arrives, the answer is outdated and ignored.
  useOnFocus(() => {
    const before = changes.current;
    const show = (now: AudioPreferences) => void (changes.current === before && setPreferences(now));
    run(request('voice:get-persisted-audio-preferences').then(show));
  });

  function change(part: Partial<AudioPreferences>, work: Promise<unknown>): void {
    changes.current++;
    setPreferences((now) => now && { ...now, ...part });
    run(work);
  }
  return { preferences, change };
}
