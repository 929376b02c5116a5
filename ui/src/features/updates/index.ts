import './channels';
import { onEvent, request } from '../../backend/backend';
import { run, showFailure } from '../../stores/dialogs';
import { hasService } from '../../stores/services';
import { t } from '../../texts';
import type { Feature } from '../feature';

export const updates: Feature = {
  windows: { updater: () => import('./UpdaterWindow') },
  menus: {
    help: () =>
      hasService('updates')
        ? [{ label: t('menu.help.checkUpdates'), run: () => run(request('app:open-updater-window')) }]
        : [],
  },
  start() {
    onEvent('updater:on-finish', ({ words }) => words && showFailure(t('updater.failed', { reason: words })));
  },
};
