import type { ClientNode } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';
import type { ClientLink } from '../../components/markup/Markup';

// Numbers are given out again when somebody leaves: the identity says who is meant, where it is known.
export function linkedPerson(tree: ChannelTree, { clientId, uid }: ClientLink): ClientNode | undefined {
  const there = tree.client(`u-${clientId}`);
  return !uid || there?.meta.uid === uid ? there : tree.clientByUid(uid);
}
