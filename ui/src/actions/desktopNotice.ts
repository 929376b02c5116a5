import { request, send } from '../backend/backend';
import { isWatched } from '../stores/servers';

// Tells the user what has happened while he is elsewhere: the task bar shows that, and where he would not see it, the
// desktop says it in a notice.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  await Notification.requestPermission();
  return new Notification(title, { body });
}
