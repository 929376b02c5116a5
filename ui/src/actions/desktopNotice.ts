import { request, send } from '../backend/backend';
import { run } from '../stores/dialogs';
import { isWatched } from '../stores/servers';

// Tells users who work in another program that something is new. The desktop highlights our window in the
// task bar. If our page is hidden, or the user would not see the highlighted button, they also get a desktop
// notification. A click on it leads to the main window, unless the caller sets another `onclick`.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  await Notification.requestPermission();
  const notice = new Notification(title, { body });
  notice.onclick = () => run(request('app:focus-main-window'));
  return notice;
}
