import { request, send } from '../backend/backend';
import { isWatched } from '../stores/servers';

// Tells users who work in another program that something is new: the desktop highlights our window in the
// task bar. Users who cannot see this also get a desktop notification.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  await Notification.requestPermission();
  return new Notification(title, { body });
}
