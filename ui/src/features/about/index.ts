import { openDialogWindow } from '../../actions/windows';
import { t } from '../../texts';
import type { Feature } from '../feature';

export const about: Feature = {
  windows: {
    'dialog/about': () => import('./AboutWindow'),
    'dialog/changelog': () => import('./ChangelogWindow'),
  },
  menus: {
    help: () => [
      { label: t('menu.changelog'), run: () => openDialogWindow('changelog') },
      { label: t('menu.about'), run: () => openDialogWindow('about') },
    ],
  },
};
