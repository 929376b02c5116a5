import { Blocks } from 'lucide-react';
import type { Feature } from '../feature';

export const plugins: Feature = {
  settingsPages: [
    { name: 'plugins', title: 'plugins.title', Icon: Blocks, load: () => import('./PluginsPage') },
  ],
};
