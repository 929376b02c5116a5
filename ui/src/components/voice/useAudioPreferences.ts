import { useState } from 'react';
import { request } from '../../backend/backend';
import type { AudioPreferences } from '../../backend/voice';
import { run } from '../../stores/dialogs';
import { useOnFocus } from '../useOnFocus';

// The backend's audio preferences; `change` shows the new value at once and sends it on.
export function useAudioPreferences() {
  const [preferences, setPreferences] = useState<AudioPreferences | null>(null);
  useOnFocus(() => run(request('voice:get-persisted-audio-preferences').then(setPreferences)));

  function change(part: Partial<AudioPreferences>, work: Promise<unknown>): void {
    setPreferences((now) => now && { ...now, ...part });
    run(work);
  }
  return { preferences, change };
}
