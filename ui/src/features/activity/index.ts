import { Gamepad2 } from 'lucide-react';
import type { Feature } from '../feature';
import { explainOnServer } from './explain';

export const activity: Feature = {
  settingsPages: [
    {
      name: 'activity',
      group: 'own',
      title: 'activity.title',
      Icon: Gamepad2,
      load: () => import('./ActivityPage'),
    },
  ],
  start: explainOnServer,
};
