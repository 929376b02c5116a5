import { run, showNotice } from '../../stores/dialogs';
import { dismissOnceBack } from '../../stores/dismissOnceBack';
import { activateServer, type Server } from '../../stores/servers';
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
