import { useMemo } from 'react';
import { rootId, useNode } from '../../stores/channelTree';
import type { ClientNode } from '../../backend/tree';
import { type Conversation, isPrivate, logId, privateId } from '../../stores/chat';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

// The other one in a private conversation is called as in the tree, where he can be told from whoever looks like him.
export function conversationName(server: Server, id: string, conversation?: Conversation): string {
  if (id === logId) return t('chat.log');
  if (id === rootId) return t('chat.server');
  if (!isPrivate(id)) return server.tree.get(id)?.name ?? '';
  return partnerOf(server, id)?.meta.nickname || conversation?.partner || t('chat.unknownPartner');
}

// The same, and it follows when the other one comes, goes or is called otherwise.
export function useConversationName(server: Server, id: string, conversation?: Conversation): string {
  const shape = useStore(server.tree.shape);
  const partner = useMemo(() => isPrivate(id) && partnerOf(server, id)?.id, [server, id, shape]);
  useNode(server.tree, partner || id);
  return conversationName(server, id, conversation);
}

// The other one in a private conversation, while he is there. Ids are compared as they stand: what a server calls
// one need not be decodable.
export function partnerOf(server: Server, conversation: string): ClientNode | undefined {
  return server.tree.clients().find(({ meta }) => privateId(meta.uid, meta.clid) === conversation);
}
