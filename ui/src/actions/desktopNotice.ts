import { request, send } from '../backend/backend';
import { isWatched } from '../stores/servers';

// Tells users of something new while they work in another program. Their task bar highlights the window. If
// they could not see that, they get a desktop notification.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  await Notification.requestPermission();
  return new Notification(title, { body });
}
