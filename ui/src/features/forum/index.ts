import { CircleUserRound } from 'lucide-react';
import type { Feature } from '../feature';

export const forum: Feature = {
  settingsPages: [
    {
      name: 'account',
      group: 'own',
      title: 'account.title',
      Icon: CircleUserRound,
      needs: 'forum',
      load: () => import('./AccountPage'),
    },
  ],
};
