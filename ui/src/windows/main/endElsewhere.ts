import { dismissNotice, run, showNotice } from '../../stores/dialogs';
import { activateServer, connections, onLogin, type Server, serverById } from '../../stores/servers';
import { t } from '../../texts';

// Says why a connection has ended whose tab is not in front. The notice stays until the user has logged in there again
// or has closed the tab.
export function showEndElsewhere(server: Server, text: string): void {
  const notice = showNotice(text, false, {
    label: t('serverTabs.goTo'),
    run: () => run(activateServer(server.id)),
  });
  const end = () => {
    forgetLogins();
    forgetTab();
    dismissNotice(notice);
  };
  const forgetLogins = onLogin((id) => id === server.id && end());
  const forgetTab = connections.subscribe(() => serverById(server.id) !== server && end());
}
