import type { ComponentType } from 'react';

export interface WindowProps {
  params: URLSearchParams;
}
type WindowModule = { default: ComponentType<WindowProps> };

// One entry for each window; its code is loaded only when it opens.
const windows: Record<string, () => Promise<WindowModule>> = {
  '': () => import('./main/MainWindow'),
  settings: () => import('./settings/SettingsWindow'),
  connect: () => import('./connect/ConnectWindow'),
  profiles: () => import('./profiles/ProfilesWindow'),
  'profile-create': () => import('./profiles/ProfileCreateWindow'),
  'channel-edit': () => import('./channel-edit/ChannelEditWindow'),
  'channel-tree': () => import('./channel-tree/ChannelTreeWindow'),
  'poke-received': () => import('./poke/PokeWindow'),
  'dialog/favorites': () => import('./favorites/FavoritesWindow'),
  'dialog/spatial-3d': () => import('./spatial/SpatialWindow'),
  'dialog/about': () => import('./about/AboutWindow'),
  'dialog/changelog': () => import('./changelog/ChangelogWindow'),
};

export async function loadWindow(name: string): Promise<ComponentType<WindowProps>> {
  const load = windows[name] ?? (() => import('./unknown/UnknownWindow'));
  return (await load()).default;
}
