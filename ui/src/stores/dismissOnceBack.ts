import { dismissNotice } from './dialogs';
import { connections, onLogin, type Server, serverById } from './servers';

// Closes a notice about a lost or failed connection when the server is connected again or its tab is closed.
export function dismissOnceBack(server: Server, notice: number): void {
  const end = () => {
    forgetLogins();
    forgetTab();
    dismissNotice(notice);
  };
  const forgetLogins = onLogin((id) => id === server.id && end());
  const forgetTab = connections.subscribe(() => serverById(server.id) !== server && end());
}
