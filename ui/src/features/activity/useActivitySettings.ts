import { useState } from 'react';
import { quietly, request } from '../../backend/backend';
import { useOnFocus } from '../../components/useOnFocus';
import { run } from '../../stores/dialogs';
import type { ActivitySettings } from './channels';

// The settings for the activity that others see. `wanted` is null until the backend has answered.
export function useActivitySettings() {
  const [wanted, setWanted] = useState<ActivitySettings | null>(null);
  const read = () => quietly(request('activity:get-settings').then(setWanted));
  useOnFocus(read);
  const change = (part: Partial<ActivitySettings>) => {
    setWanted((before) => before && { ...before, ...part });
    // the backend answers after it has updated the user's activity on all servers
    run(request('activity:set-settings', part).finally(read));
  };
  return { wanted, change };
}
