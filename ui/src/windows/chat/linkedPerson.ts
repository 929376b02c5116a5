import type { ClientNode } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';
import type { ClientLink } from '../../components/markup/Markup';

// Servers reuse a client id when somebody leaves, so the unique id of the identity decides if it is known.
export function linkedPerson(tree: ChannelTree, { clientId, uid }: ClientLink): ClientNode | undefined {
  const there = tree.client(`u-${clientId}`);
  return !uid || there?.meta.uid === uid ? there : tree.clientByUid(uid);
}
