import { request, send } from '../backend/backend';
import { isWatched } from '../stores/servers';

// Tells users who work in another program that something is new. The desktop highlights our window in the
// task bar. If our page is hidden, or the user would not see the highlighted button, they also get a desktop
// notification.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  await Notification.requestPermission();
  return new Notification(title, { body });
}
