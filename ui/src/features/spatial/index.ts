import { openDialogWindow } from '../../actions/windows';
import { t } from '../../texts';
import type { Feature } from '../feature';

export const spatial: Feature = {
  windows: { 'dialog/spatial-3d': () => import('./SpatialWindow') },
  menus: { extras: () => [{ label: t('menu.spatial'), run: () => openDialogWindow('spatial-3d') }] },
  parts: () => import('./parts'),
};
