import { request } from '../../backend/backend';
import { openDialog } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import { conversationName } from './conversationName';

export function askClearConversation(server: Server, id = server.chat.state.get().active): void {
  const name = conversationName(server, id, server.chat.state.get().conversations[id]);
  openDialog({
    title: t('clearChat.title'),
    text: `${name}\n${t('clearChat.text')}`,
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('common.delete'),
        kind: 'danger',
        run: async () => {
          await request('chat:clear-messages', { ...onServer(server), channelId: id });
          server.chat.clear(id);
        },
      },
    ],
  });
}
