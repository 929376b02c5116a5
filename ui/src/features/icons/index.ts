import type { Feature } from '../feature';
import { avatarEntries } from './ownAvatar';

export const icons: Feature = {
  windows: { 'icon-viewer': () => import('./IconViewerWindow') },
  menus: { self: (server) => avatarEntries(server) },
};
