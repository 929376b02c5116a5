import { useMemo } from 'react';
import { type ChannelTree, rootId, useNode } from '../../stores/channelTree';
import type { ClientNode } from '../../backend/tree';
import { type Conversation, isPrivate, logId, partnerUid, privateId } from '../../stores/chat';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

interface Partners {
  // `tree.shape` changes when people come or leave. This is its value from the time when `ids` was created.
  // If the two are different, `ids` is created again.
  shape: number;
  ids: Map<string, string>; // id of each person's tree node, by the id of their private conversation
}
const partners = new WeakMap<ChannelTree, Partners>();

// A private conversation has the partner's name as the tree shows it: with a mark if another name looks the
// same.
export function conversationName(server: Server, id: string, conversation?: Conversation): string {
  if (id === logId) return t('chat.log');
  if (id === rootId) return t('chat.server');
  if (!isPrivate(id)) return server.tree.get(id)?.name ?? conversation?.partner ?? '';
  return partnerOf(server, id)?.meta.nickname || conversation?.partner || t('chat.unknownPartner');
}

// Like `conversationName`, but updated when the partner comes, leaves or changes their name.
export function useConversationName(server: Server, id: string, conversation?: Conversation): string {
  const shape = useStore(server.tree.shape);
  const partner = useMemo(() => isPrivate(id) && partnerOf(server, id)?.id, [server, id, shape]);
  useNode(server.tree, partner || id);
  return conversationName(server, id, conversation);
}

// The partner in a private conversation, but only if they are offline and have a unique id. The user can then
// leave them a message on the server.
export function useAbsentPartner(server: Server, id: string): { uid: string; name: string } | null {
  useStore(server.tree.shape);
  const uid = partnerUid(id);
  if (!uid || partnerOf(server, id)) return null;
  return { uid, name: conversationName(server, id, server.chat.state.get().conversations[id]) };
}

// Returns the partner in a private conversation, or undefined if they are offline. On some servers, the
// partner's unique id cannot be decoded from the conversation's id. So this function calculates the
// conversation's id for each person on the server, and looks for the person whose id matches.
function partnerOf({ tree }: Server, conversation: string): ClientNode | undefined {
  const shape = tree.shape.get();
  let known = partners.get(tree);
  if (known?.shape !== shape) {
    // A person may be on the server twice. Their conversation then gets the first of their two nodes: the
    // list is reversed, and `Map` keeps the last entry for each key.
    const people = tree.clients().reverse();
    const ids = new Map(people.map(({ id, meta }) => [privateId(meta.uid, meta.clid), id]));
    partners.set(tree, (known = { shape, ids }));
  }
  return tree.client(known.ids.get(conversation) ?? '');
}
