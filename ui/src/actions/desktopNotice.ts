import { request, send } from '../backend/backend';
import { run } from '../stores/dialogs';
import { isWatched } from '../stores/servers';

// Tells users who do not see our page that something is new. The desktop highlights the window in the task bar.
// If the page is hidden, or the user would not see the highlighted button, they also get a desktop notification.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  return showNotification(title, body);
}

// Shows a desktop notification. A click on it leads to the main window, unless the caller sets another
// `onclick`.
export async function showNotification(title: string, body?: string): Promise<Notification> {
  await Notification.requestPermission();
  const notification = new Notification(title, { body });
  notification.onclick = () => run(request('app:focus-main-window'));
  // The browser can only close a notification that the desktop already shows. So `close` waits for that.
  const shown = new Promise((resolve) => (notification.onshow = resolve));
  const close = notification.close.bind(notification);
  notification.close = () => void shown.then(close);
  return notification;
}
