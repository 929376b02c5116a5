import type { ClientNode } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';
import type { ClientLink } from '../../components/markup/Markup';

// Finds the person that a link in a message leads to. The server may have given their client number to
// somebody else, so the unique id is used, if known.
export function linkedPerson(tree: ChannelTree, { clientId, uid }: ClientLink): ClientNode | undefined {
  const there = tree.client(`u-${clientId}`);
  return !uid || there?.meta.uid === uid ? there : tree.clientByUid(uid);
}
