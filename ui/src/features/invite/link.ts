import type { FlatChannel } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';

// "Games/Chess", or by its number where a name would look like a way.
function wayTo(tree: ChannelTree, channel: FlatChannel): string {
  const names: string[] = [];
  for (let each: FlatChannel | undefined = channel; each; each = tree.channel(each.parentId))
    names.unshift(each.meta.rawName);
  return names.some((name) => name.includes('/')) ? `/${channel.meta.cid}` : names.join('/');
}

export const channelAt = (tree: ChannelTree, way: string): FlatChannel | undefined =>
  tree.channels().find((each) => wayTo(tree, each) === way || `/${each.meta.cid}` === way);

// Leads whoever opens it onto the server, and into the channel.
export function inviteLink(
  { address, tree }: Pick<Server, 'address' | 'tree'>,
  channel?: FlatChannel,
): string {
  const host = /^[^[]*:[^[]*:/.test(address) ? `[${address}]` : address; // or the end of an IPv6 address would be its port
  return `tkqserver://${host}${channel ? `?channel=${encodeURIComponent(wayTo(tree, channel))}` : ''}`;
}
