import { callUser } from '../../actions/desktopNotice';
import { visit } from '../../actions/people';
import { onEvent, quietly, send } from '../../backend/backend';
import { mostUnseenPrivates } from '../../stores/chat';
import { announce } from '../../stores/dialogs';
import { runThrottled } from '../../stores/runThrottled';
import { connections, isRead, isWatched, serverById } from '../../stores/servers';
import { watchCrowds } from '../../stores/watchCrowds';
import { t } from '../../texts';
import { spokenMessage } from '../chat/spoken';

interface Told {
  isSeen: () => boolean;
  end: () => void;
}

// Tells users about new messages. If they can see the conversation, screen readers read the message out.
// There are three other cases, only for private messages:
// - The user is looking at another conversation: screen readers read the author's name.
// - The user works in another program: the task bar highlights the window, and screen readers read the author's
// name, but not for each of many messages.
// - The window is hidden or the task bar is not visible: a desktop notification appears, one for each person
// until their messages are read, or until the user has been at the window and left it again.
export function tellMessages(): void {
  // new messages that the user was told about and has not read, by conversation
  const told = new Map<string, Told>();
  const isTooMuch = watchCrowds();
  // When the window gets the focus, closes the notifications about messages that the user has read. Messages
  // that are only in the event log count as read. `runThrottled` waits a moment, because new messages appear
  // in their conversations with a short delay.
  const look = () => told.forEach(({ isSeen, end }) => isSeen() && end());
  window.addEventListener('focus', () => runThrottled(look));
  // When the user leaves the window without reading a message, the next one makes a notification again.
  window.addEventListener('blur', () => told.forEach(({ end }) => end()));
  onEvent('chat:on-message', (message) => {
    const { own, targetMode, channelId, connectionId, author } = message;
    if (own) return;
    const server = serverById(connectionId);
    if (server && isRead(server, channelId)) return announce(spokenMessage(message));
    if (targetMode !== 1) return;
    if (isWatched()) return announce(t('chat.hasWritten', { name: author }));
    const conversation = `${connectionId} ${channelId}`;
    const ofServer = [...told.keys()].filter((each) => each.startsWith(`${connectionId} `));
    if (!server || told.has(conversation) || ofServer.length >= mostUnseenPrivates)
      return send('app:flash-frame');
    const isSeen = () => (server.chat.state.get().conversations[channelId]?.unread ?? 0) === 0;
    let notice: Notification | undefined;
    // A new message may only count as unread after a short delay. `wasUnread` is true from then on. If the
    // conversation has no unread messages after that, the user has read the message.
    let wasUnread = !isSeen();
    const forget = server.chat.state.subscribe(() => {
      wasUnread ||= !isSeen();
      if (wasUnread && isSeen()) end();
    });
    const forgetTab = connections.subscribe(() => serverById(connectionId) !== server && end());
    const end = () => {
      forget();
      forgetTab();
      told.delete(conversation);
      notice?.close();
    };
    told.set(conversation, { isSeen, end });
    const show = async () => {
      const text = t('chat.hasWritten', { name: author });
      const shown = await callUser(author, text);
      if (!shown) {
        if (!isTooMuch(conversation)) announce(text); // users of a screen reader do not see the task bar
        return end();
      }
      if (!told.has(conversation)) return shown.close(); // the message was read in the meantime
      notice = shown;
      notice.onclick = () => {
        // A click on the notification closes it at once. Otherwise it would stay until the message is read,
        // and the message may not even be in its conversation yet.
        end();
        visit({ connectionId, address: server.address, writeTo: channelId, partner: author });
      };
    };
    quietly(show());
  });
}
