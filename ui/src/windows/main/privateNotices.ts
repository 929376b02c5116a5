import { callUser } from '../../actions/desktopNotice';
import { onEvent, quietly, request, send } from '../../backend/backend';
import { strangers } from '../../stores/chat';
import { announce, run } from '../../stores/dialogs';
import { paced } from '../../stores/paced';
import { activateServer, connections, isRead, isWatched, serverById } from '../../stores/servers';
import { t } from '../../texts';
import { spokenMessage } from '../chat/spoken';

interface Told {
  isSeen: () => boolean;
  end: () => void;
}

// Screen readers read the open conversation out, and say who writes elsewhere. When nobody looks, the task bar shows
// that somebody has written; where it cannot, the desktop says who, once for each person until he was read.
export function tellMessages(): void {
  const told = new Map<string, Told>(); // by conversation
  // What somebody has written beyond the tabs stands in the log, where nobody can tell whether it was read. What has come
  // while the window was out of sight may still be on its way to its conversation.
  const look = () => told.forEach(({ isSeen, end }) => isSeen() && end());
  window.addEventListener('focus', () => paced(look));
  onEvent('chat:on-message', (message) => {
    const { own, targetMode, channelId, connectionId, author } = message;
    if (own) return;
    const server = serverById(connectionId);
    if (server && isRead(server, channelId)) return announce(spokenMessage(message));
    if (targetMode !== 1) return;
    if (isWatched()) return announce(t('chat.hasWritten', { name: author }));
    const conversation = `${connectionId} ${channelId}`;
    const ofServer = [...told.keys()].filter((each) => each.startsWith(`${connectionId} `));
    if (!server || told.has(conversation) || ofServer.length >= strangers) return send('app:flash-frame');
    const isSeen = () => (server.chat.state.get().conversations[channelId]?.unread ?? 0) === 0;
    let notice: Notification | undefined;
    let wasUnread = false; // the message itself may come to the conversation after this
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
      if (!told.has(conversation)) return shown.close(); // read meanwhile
      notice = shown;
      notice.onclick = () => {
        end(); // its message may not stand there yet
        run(activateServer(connectionId));
        server.chat.writeTo(channelId, author);
        run(request('app:focus-main-window'));
      };
    };
    quietly(show());
  });
}
