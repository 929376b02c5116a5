import type { FlatChannel } from '../../backend/tree';
import type { Server } from '../../stores/servers';

// Leads whoever opens it onto the server, and into the channel: "Games/Chess", or by its number where a name would look
// like a way.
export function inviteLink(
  { address, tree }: Pick<Server, 'address' | 'tree'>,
  channel?: FlatChannel,
): string {
  const names: string[] = [];
  for (let each = channel; each; each = tree.channel(each.parentId)) names.unshift(each.meta.rawName);
  const way = names.some((name) => name.includes('/')) ? `/${channel!.meta.cid}` : names.join('/');
  return `tkqserver://${address}${way && `?channel=${encodeURIComponent(way)}`}`;
}
