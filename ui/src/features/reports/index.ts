import { openDialogWindow } from '../../actions/windows';
import { hasService } from '../../stores/services';
import { t } from '../../texts';
import type { Feature } from '../feature';

export const reports: Feature = {
  windows: {
    'dialog/client-log': () => import('./ClientLogWindow'),
    'dialog/problem-report': () => import('./ProblemReportWindow'),
    'dialog/feature-request': () => import('./FeatureRequestWindow'),
  },
  menus: {
    extras: () => [
      { label: t('menu.clientLog'), run: () => openDialogWindow('client-log') },
      ...(hasService('reports')
        ? [
            { label: t('menu.problemReport'), run: () => openDialogWindow('problem-report') },
            { label: t('menu.featureRequest'), run: () => openDialogWindow('feature-request') },
          ]
        : []),
    ],
  },
};
