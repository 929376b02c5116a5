import { dismissNotice, run, showNotice } from '../../stores/dialogs';
import { activateServer, connections, onLogin, type Server, serverById } from '../../stores/servers';
import { t } from '../../texts';

// Shows why a server in the background was disconnected. The notice stays until the user has connected to
// that server again or has closed its tab.
export function showEndElsewhere(server: Server, text: string): void {
  const notice = showNotice(text, false, {
    label: t('serverTabs.goTo'),
    run: () => run(activateServer(server.id)),
  });
  dismissOnceBack(server, notice);
}

// Closes a notice about a lost connection when the server is connected again or its tab is closed.
export function dismissOnceBack(server: Server, notice: number): void {
  const end = () => {
    forgetLogins();
    forgetTab();
    dismissNotice(notice);
  };
  const forgetLogins = onLogin((id) => id === server.id && end());
  const forgetTab = connections.subscribe(() => serverById(server.id) !== server && end());
}
