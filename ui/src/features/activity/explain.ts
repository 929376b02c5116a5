import { request } from '../../backend/backend';
import { run, showNotice } from '../../stores/dialogs';
import { connections } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { t } from '../../texts';

// Shows a notice about who can see the user's activity. It appears only once, when the user opens their first
// server. If the user has already seen the switch on the welcome page, it does not appear.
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
