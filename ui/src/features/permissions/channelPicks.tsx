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

// Finds channels by name. Each result also has its parent's name, because many channels have the same one,
// such as "General". An exact match comes first: "Room 1" before "Room 10". Selected channels are always
// included.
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
