import type { Feature } from '../feature';

export const serverList: Feature = {
  windows: { 'server-list': () => import('./ServerListWindow') },
};
