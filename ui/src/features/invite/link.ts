import type { FlatChannel } from '../../backend/tree';
import type { ChannelTree } from '../../stores/channelTree';
import { asciiHost } from '../../stores/hosts';
import type { Server } from '../../stores/servers';
import type { TextKey } from '../../texts';

function namesTo(tree: ChannelTree, channel: FlatChannel): string[] {
  const names: string[] = [];
  for (let each: FlatChannel | undefined = channel; each; each = tree.channel(each.parentId))
    names.unshift(each.meta.rawName);
  return names;
}

// The path of a channel for a link, like "Games/Chess". If one of the names contains a slash, the channel's
// id is used instead, like "/12".
function pathOf(tree: ChannelTree, channel: FlatChannel): string {
  const names = namesTo(tree, channel);
  return names.some((name) => name.includes('/')) ? `/${channel.meta.cid}` : names.join('/');
}

// Finds the channels for a path from a link. The path may be complete ("Games/Chess"), only its end ("chess")
// or a channel's id ("/12"). Returns only the channels that match best. If the user is in one of them, only
// this channel is returned.
export function channelsByPath(tree: ChannelTree, way: string): FlatChannel[] {
  const end = `/${way}`;
  const own = tree.self.get()?.parentId;
  const ways = tree.channels().map((channel) => {
    const names = `/${namesTo(tree, channel).join('/')}`;
    const fits = [
      names === end || `/${channel.meta.cid}` === way,
      names.endsWith(end),
      names.toLowerCase().endsWith(end.toLowerCase()),
      `/${channel.meta.cid}` === end,
    ];
    return { channel, rank: fits.indexOf(true) };
  });
  const best = Math.min(...ways.flatMap(({ rank }) => (rank < 0 ? [] : [rank])));
  const found = ways.filter(({ rank }) => rank === best).map(({ channel }) => channel);
  const there = found.find(({ id }) => id === own);
  return there ? [there] : found;
}

// A warning for links that not everybody can use, like one to a private address.
export function reachWarning(link: string): TextKey | undefined {
  const host = asciiHost(/^\w+:\/\/([^/?#]*)/.exec(link)?.[1] ?? '')?.replace(/:\d+$/, '') ?? '';
  if (/^(localhost|127(\.\d+){3}|\[::1\])$/.test(host)) return 'invite.onlyHere';
  if (/^(10\.\d+|192\.168|172\.(1[6-9]|2\d|3[01])|169\.254)(\.\d+){2}$/.test(host)) return 'invite.onlyHome';
  return /^\[f([cd]|e[89ab])/.test(host) ? 'invite.onlyHome' : undefined;
}

// A link that opens the server and, if one is given, the channel.
export function inviteLink(
  { address, tree }: Pick<Server, 'address' | 'tree'>,
  channel?: FlatChannel,
): string {
  // An IPv6 address gets brackets. Without them, its end would be read as the port.
  const host = /^[^[]*:[^[]*:/.test(address) ? `[${address}]` : address;
  return `tkqserver://${host}${channel ? `?channel=${encodeURIComponent(pathOf(tree, channel))}` : ''}`;
}
