import type { ClientNode, FlatChannel } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';

// The people and channels whose name has the text in it; who is called so comes first, then those whose
// name begins with it; people before channels.
export function findNodes(tree: ChannelTree, text: string, most = 8): (ClientNode | FlatChannel)[] {
  const wanted = text.trim().toLocaleLowerCase();
  if (!wanted) return [];
  const nodes = [
    ...tree.clients().filter(({ meta }) => !meta.isSelf),
    ...tree.channels().filter(({ flags }) => !flags.includes('spacer')),
  ];
  const places = nodes.map((node) => ({ node, at: node.name.toLocaleLowerCase().indexOf(wanted) }));
  const same = places.filter(({ node }) => node.name.toLocaleLowerCase() === wanted);
  const starts = places.filter((each) => each.at === 0 && !same.includes(each));
  return [...same, ...starts, ...places.filter(({ at }) => at > 0)].slice(0, most).map(({ node }) => node);
}
