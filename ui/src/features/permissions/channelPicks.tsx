import { Hash } from 'lucide-react';
import { folded, searchFor } from '../../components/search';
import { expandedRows } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import type { Pick } from './PickList';

const none: ReadonlySet<string> = new Set();

interface ChannelPick extends Pick {
  above?: string; // the name of the parent channel
}

export const channelNumber = (nodeId: string): number => Number(nodeId.replace('ch-', ''));

// The channels in the order of the tree.
export const channelPicks = ({ tree }: Server, hasSpacers = true): ChannelPick[] =>
  expandedRows(tree, none).flatMap(({ id, depth }) => {
    const channel = tree.channel(id);
    return channel && (hasSpacers || !channel.flags.includes('spacer'))
      ? [
          {
            id,
            name: channel.name,
            above: tree.channel(channel.parentId)?.name,
            depth: depth - 1,
            icon: <Hash size={14} aria-hidden />,
          },
        ]
      : [];
  });

// The channels that a search finds. Each names its parent, because many channels have a "General". An exact
// match comes first, since "Room 1" does not mean "Room 10". Chosen channels stay in the list even if they do
// not match.
export function foundPicks(
  picks: ChannelPick[],
  search: string,
  chosen: ReadonlySet<string> = none,
): ChannelPick[] {
  const text = folded(search.trim()),
    isFound = searchFor(search);
  if (!text) return picks;
  const rank = ({ id, name }: ChannelPick): number => {
    const plain = folded(name);
    return plain === text ? 1 : isFound(plain) ? 2 : chosen.has(id) ? 0 : 3;
  };
  return [0, 1, 2].flatMap((wanted) =>
    picks.filter((pick) => rank(pick) === wanted).map((pick) => ({ ...pick, depth: 0, detail: pick.above })),
  );
}
