import { type Folded, folded, searchFor } from '../../components/search';
import type { ClientNode, FlatChannel } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';

// Finds the people and channels whose name has all words of the text. Exact matches come first, then names
// that begin with the text. After that, short names come before long ones, and people before channels.
export function findNodes(tree: ChannelTree, text: string, most = 8): (ClientNode | FlatChannel)[] {
  const wanted = folded(text.trim());
  if (!wanted) return [];
  const nodes = [...tree.clients(), ...tree.channels().filter(({ flags }) => !flags.includes('spacer'))];
  const isFound = searchFor(text);
  const rank = (name: Folded) => (name === wanted ? 0 : name.startsWith(wanted) ? 1 : 2);
  return nodes
    .map((node) => ({ node, name: folded(node.name) }))
    .filter(({ name }) => isFound(name))
    .sort((one, other) => rank(one.name) - rank(other.name) || one.name.length - other.name.length)
    .slice(0, most)
    .map(({ node }) => node);
}
