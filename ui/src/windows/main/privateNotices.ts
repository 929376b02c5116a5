import { callUser } from '../../actions/desktopNotice';
import { visit } from '../../actions/people';
import { onEvent, quietly, send } from '../../backend/backend';
import { mostUnseenPrivates } from '../../stores/chat';
import { announce, seesPage } from '../../stores/dialogs';
import { isRead, isWatched, serverById } from '../../stores/servers';
import { watchCrowds } from '../../stores/watchCrowds';
import { t } from '../../texts';
import { spokenMessage } from '../chat/spoken';

// Tells users about new messages. If they can see the conversation, screen readers read the message out.
// There are three other cases, only for private messages:
// - The user is looking at another conversation: screen readers read the author's name.
// - The user works in another program: the task bar highlights the window, and screen readers read the author's
// name.
// - The window is hidden, or the task bar is not visible, for example in full screen: a desktop notification
// appears, in place of the person's last one. All of them close when the user comes to the window.
// If somebody writes again and again, or too many people write, only the task bar highlights the window.
export function tellMessages(): void {
  // the latest notification of each conversation; null = the task bar is visible instead
  const latest = new Map<string, Promise<Notification | null>>();
  let isTooMuch = watchCrowds();
  const close = (conversation: string) => {
    const called = latest.get(conversation);
    latest.delete(conversation);
    if (called) quietly(called.then((notification) => notification?.close()));
  };
  const look = () => {
    if (!seesPage()) return;
    for (const conversation of latest.keys()) close(conversation);
    isTooMuch = watchCrowds();
  };
  for (const shown of ['focus', 'visibilitychange', 'fullscreenchange']) window.addEventListener(shown, look);
  onEvent('chat:on-message', (message) => {
    const { own, targetMode, channelId, connectionId, author } = message;
    if (own) return;
    const server = serverById(connectionId);
    if (server && isRead(server, channelId)) return announce(spokenMessage(message));
    if (targetMode !== 1) return;
    const text = t('chat.hasWritten', { name: author });
    if (isWatched()) return announce(text);
    const conversation = `${connectionId} ${channelId}`;
    const ofServer = [...latest.keys()].filter((each) => each.startsWith(`${connectionId} `));
    const isCrowded = !latest.has(conversation) && ofServer.length >= mostUnseenPrivates;
    if (!server || isCrowded || isTooMuch(conversation)) return send('app:flash-frame');
    close(conversation);
    const called = callUser(author, text);
    latest.set(conversation, called);
    const follow = (notification: Notification | null) => {
      if (!notification) return announce(text); // users of a screen reader do not see the task bar
      notification.onclick = () =>
        visit({ connectionId, address: server.address, writeTo: channelId, partner: author });
    };
    quietly(called.then(follow));
  });
}
