import { callUser } from '../../actions/desktopNotice';
import { onEvent, quietly, request, send } from '../../backend/backend';
import { mostUnseenPrivates } from '../../stores/chat';
import { announce, run } from '../../stores/dialogs';
import { runThrottled } from '../../stores/runThrottled';
import { activateServer, connections, isRead, isWatched, serverById } from '../../stores/servers';
import { t } from '../../texts';
import { spokenMessage } from '../chat/spoken';

interface Told {
  isSeen: () => boolean;
  end: () => void;
}

// Tells users about new messages. Screen readers read out the open conversation, and say who writes
// elsewhere. If the user does not look at the window, the task bar shows that somebody has written. If the
// task bar cannot show that, a desktop notification names the person, once until their messages are read.
export function tellMessages(): void {
  const told = new Map<string, Told>(); // by conversation
  // Closes the notices of read messages when the window gets the focus. Messages without a tab are in the
  // log, where nobody can tell whether they were read, so they count as read. The check waits for its turn
  // (`runThrottled`), because messages that arrived while the window was hidden may still be on their way to
  // their conversation.
  const look = () => told.forEach(({ isSeen, end }) => isSeen() && end());
  window.addEventListener('focus', () => runThrottled(look));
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
    let wasUnread = false; // true once the message has reached its conversation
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
      const shown = await callUser(author, t('chat.hasWritten', { name: author }));
      if (!shown) return end();
      if (!told.has(conversation)) return shown.close(); // the user has read it in the meantime
      notice = shown;
      notice.onclick = () => {
        end(); // closes the notice at once: its message may not be in the conversation yet
        run(activateServer(connectionId));
        server.chat.writeTo(channelId, author);
        run(request('app:focus-main-window'));
      };
    };
    quietly(show());
  });
}
