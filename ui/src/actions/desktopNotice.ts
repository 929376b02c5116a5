import { request, send } from '../backend/backend';
import { isWatched } from '../stores/servers';

// Tells the user what has happened while they are in another program. The task bar shows it, and where they
// would not see that, a desktop notification does.
export async function callUser(title: string, body?: string): Promise<Notification | null> {
  send('app:flash-frame');
  if (isWatched()) return null;
  if (!document.hidden && (await request('app:shows-attention'))) return null;
  await Notification.requestPermission();
  return new Notification(title, { body });
}
