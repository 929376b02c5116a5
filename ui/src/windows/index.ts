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
};

export async function loadWindow(name: string): Promise<ComponentType<WindowProps>> {
  const load = windows[name] ?? (() => import('./unknown/UnknownWindow'));
  return (await load()).default;
}
