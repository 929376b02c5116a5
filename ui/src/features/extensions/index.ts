import { Puzzle } from 'lucide-react';
import type { Feature } from '../feature';

export const extensions: Feature = {
  settingsPages: [
    {
      name: 'extensions',
      group: 'own',
      title: 'extensions.title',
      Icon: Puzzle,
      load: () => import('./ExtensionsPage'),
    },
  ],
};
