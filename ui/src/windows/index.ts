import type { ComponentType } from 'react';
import { prefetch } from '../backend/backend';
import { features } from '../features';
import type { WindowProps, Windows } from '../features/feature';
import { withParts } from './FeatureParts';
import type { Route } from './route';

// The code of a window is loaded only when it opens.
const windows: Windows = Object.assign(
  {
    '': () => withParts(import('./main/MainWindow')),
    settings(params: URLSearchParams) {
      if (!params.has('page')) {
        prefetch('app:get-autostart');
        prefetch('connection:get-quit-message');
      }
      return import('./settings/SettingsWindow');
    },
    connect: () => import('./connect/ConnectWindow'),
    profiles: () => import('./profiles/ProfilesWindow'),
    'profile-create': () => import('./profiles/ProfileCreateWindow'),
    'channel-tree': () => withParts(import('./channel-tree/ChannelTreeWindow')),
    'dialog/favorites': () => import('./favorites/FavoritesWindow'),
  },
  ...features.map((feature) => feature.windows),
);

export async function loadWindow({ name, params }: Route): Promise<ComponentType<WindowProps>> {
  const load = windows[name] ?? (() => import('./unknown/UnknownWindow'));
  return (await load(params)).default;
}
