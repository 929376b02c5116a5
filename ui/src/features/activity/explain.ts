import { request } from '../../backend/backend';
import { run, showNotice } from '../../stores/dialogs';
import { connections } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { t } from '../../texts';

// Every user is told once who sees their activity: by the welcome page at the first start, or by this notice
// when they reach a server without having seen that page.
export function explainOnServer(): void {
  const explain = () => {
    if (!connections.get().active || settings.get().activityExplained) return;
    changeSettings({ activityExplained: true });
    showNotice(t('activity.explain'), false, {
      label: t('activity.hide'),
      run: () => run(request('activity:set-settings', { share: false })),
    });
  };
  connections.subscribe(explain);
  explain();
}
