import { request } from '../../backend/backend';
import { run, showNotice } from '../../stores/dialogs';
import { connections } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { t } from '../../texts';

// Everybody hears once who sees his activity. At the first start the welcome page tells it; whoever has come onto a
// server without having seen that is told there.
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
