import type { Feature } from '../feature';

export const icons: Feature = {
  windows: { 'icon-viewer': () => import('./IconViewerWindow') },
};
