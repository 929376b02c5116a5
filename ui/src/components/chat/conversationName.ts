import { rootId } from '../../stores/channelTree';
import { type Conversation, isPrivate, logId } from '../../stores/chat';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';

export function conversationName(server: Server, id: string, conversation?: Conversation): string {
  if (id === logId) return t('chat.log');
  if (id === rootId) return t('chat.server');
  if (!isPrivate(id)) return server.tree.get(id)?.name ?? '';
  const uid = id.startsWith('pm-uid-') ? decodeURIComponent(id.slice('pm-uid-'.length)) : '';
  return conversation?.partner || server.tree.clientByUid(uid)?.meta.nickname || t('chat.unknownPartner');
}
