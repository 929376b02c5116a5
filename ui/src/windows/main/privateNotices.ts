import { onEvent, quietly, request, send } from '../../backend/backend';
import { announce, run } from '../../stores/dialogs';
import { activateServer, connections, serverById } from '../../stores/servers';
import { t } from '../../texts';

// Who writes to somebody who does not look. The task bar shows it, but a hidden window has no place there: then the
// desktop says it, once for each person until he was read.
export function tellPrivateMessages(): void {
  const told = new Map<string, () => void>(); // ends it, by conversation
  onEvent('chat:on-message', ({ own, targetMode, channelId, connectionId, author }) => {
    if (own || targetMode !== 1) return;
    const server = serverById(connectionId);
    if (document.hasFocus()) {
      const isOpen = connections.get().active === server && server?.chat.state.get().active === channelId;
      return isOpen ? undefined : announce(t('chat.hasWritten', { name: author }));
    }
    send('app:flash-frame');
    const conversation = `${connectionId} ${channelId}`;
    if (!server || !document.hidden || told.has(conversation)) return;
    const isRead = () => (server.chat.state.get().conversations[channelId]?.unread ?? 0) === 0;
    let notice: Notification | undefined;
    let wasUnread = false; // the message itself may come to the conversation after this
    const forget = server.chat.state.subscribe(() => {
      wasUnread ||= !isRead();
      if (wasUnread && isRead()) told.get(conversation)?.();
    });
    told.set(conversation, () => {
      forget();
      told.delete(conversation);
      notice?.close();
    });
    const show = async () => {
      await Notification.requestPermission();
      notice = new Notification(author, { body: t('chat.hasWritten', { name: author }) });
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
