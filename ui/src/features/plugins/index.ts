import { Blocks } from 'lucide-react';
import { onEvent, quietly, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { askAboutDigits } from './rights';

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
  start() {
    onEvent('plugins:on-changed', askAboutDigits);
    // if the page was reloaded while a plugin's question was open, the question appears again
    quietly(request('plugins:list').then(askAboutDigits));
  },
};
