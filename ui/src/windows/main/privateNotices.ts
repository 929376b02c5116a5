import { callUser } from '../../actions/desktopNotice';
import { onEvent, quietly, request, send } from '../../backend/backend';
import { announce, run } from '../../stores/dialogs';
import { activateServer, isRead, serverById } from '../../stores/servers';
import { t } from '../../texts';
import { spokenMessage } from '../chat/spoken';

// Screen readers read the open conversation out, and say who writes elsewhere. When nobody looks, the task bar shows
// that somebody has written; where it cannot, the desktop says who, once for each person until he was read.
export function tellMessages(): void {
  const told = new Map<string, () => void>(); // ends it, by conversation
  onEvent('chat:on-message', (message) => {
    const { own, targetMode, channelId, connectionId, author } = message;
    if (own) return;
    const server = serverById(connectionId);
    if (server && isRead(server, channelId)) return announce(spokenMessage(message));
    if (targetMode !== 1) return;
    if (document.hasFocus()) return announce(t('chat.hasWritten', { name: author }));
    const conversation = `${connectionId} ${channelId}`;
    if (!server || told.has(conversation)) return send('app:flash-frame');
    const isSeen = () => (server.chat.state.get().conversations[channelId]?.unread ?? 0) === 0;
    let notice: Notification | undefined;
    let wasUnread = false; // the message itself may come to the conversation after this
    const forget = server.chat.state.subscribe(() => {
      wasUnread ||= !isSeen();
      if (wasUnread && isSeen()) told.get(conversation)?.();
    });
    told.set(conversation, () => {
      forget();
      told.delete(conversation);
      notice?.close();
    });
    const show = async () => {
      const shown = await callUser(author, t('chat.hasWritten', { name: author }));
      if (!shown) return told.get(conversation)?.();
      if (!told.has(conversation)) return shown.close(); // read meanwhile
      notice = shown;
      notice.onclick = () => {
        told.get(conversation)?.(); // its message may not stand there yet
        run(activateServer(connectionId));
        server.chat.writeTo(channelId, author);
        run(request('app:focus-main-window'));
      };
    };
    quietly(show());
  });
}
