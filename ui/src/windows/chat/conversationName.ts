import { rootId } from '../../stores/channelTree';
import type { ClientNode } from '../../backend/tree';
import { type Conversation, isPrivate, logId, privateId } from '../../stores/chat';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';

export function conversationName(server: Server, id: string, conversation?: Conversation): string {
  if (id === logId) return t('chat.log');
  if (id === rootId) return t('chat.server');
  if (!isPrivate(id)) return server.tree.get(id)?.name ?? '';
  return conversation?.partner || partnerOf(server, id)?.meta.nickname || t('chat.unknownPartner');
}

// The other one in a private conversation, while he is there. Ids are compared as they stand: what a server calls
// one need not be decodable.
export function partnerOf(server: Server, conversation: string): ClientNode | undefined {
  return server.tree.clients().find(({ meta }) => privateId(meta.uid, meta.clid) === conversation);
}
