import type { Activity } from '../../backend/tree';

export interface ActivitySettings {
  share: boolean;
  games: boolean;
  music: boolean;
}

declare module '../../backend/channels' {
  interface Requests {
    'activity:get-settings': [null, ActivitySettings];
    'activity:set-settings': [Partial<ActivitySettings>, null];
    'activity:get-current': [null, Activity | null]; // the activity that other users see
  }
}
