import { Blocks } from 'lucide-react';
import { request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';

export const plugins: Feature = {
  settingsPages: [
    {
      name: 'plugins',
      group: 'own',
      title: 'plugins.title',
      Icon: Blocks,
      load: () => import('./PluginsPage'),
    },
  ],
  menus: {
    extras: () => [
      {
        label: t('menu.plugins'),
        run: () => run(request('app:open-settings-window', { page: 'plugins' })),
      },
    ],
  },
};
