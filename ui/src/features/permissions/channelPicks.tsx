import { Hash } from 'lucide-react';
import { visibleRows } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import type { Pick } from './PickList';

const none: ReadonlySet<string> = new Set();

export const channelNumber = (nodeId: string): number => Number(nodeId.replace('ch-', ''));

// In the order of the tree.
export const channelPicks = ({ tree }: Server, hasSpacers = true): Pick[] =>
  visibleRows(tree, none).flatMap(({ id, depth }) => {
    const channel = tree.channel(id);
    return channel && (hasSpacers || !channel.flags.includes('spacer'))
      ? [{ id, name: channel.name, depth: depth - 1, icon: <Hash size={14} aria-hidden /> }]
      : [];
  });

export function foundPicks(picks: Pick[], search: string): Pick[] {
  const text = search.trim().toLocaleLowerCase();
  return text
    ? picks
        .filter(({ name }) => name.toLocaleLowerCase().includes(text))
        .map((each) => ({ ...each, depth: 0 }))
    : picks;
}
