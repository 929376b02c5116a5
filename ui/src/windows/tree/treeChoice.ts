import { type ChannelTree, rootId, type TreeRow } from '../../stores/channelTree';

// Whether two nodes can be selected at the same time. Several people can, and several channels, but not both
// together. The server can only be selected alone.
export const goTogether = (tree: ChannelTree, id: string, other: string): boolean =>
  ![id, other].includes(rootId) && Boolean(tree.client(id)) === Boolean(tree.client(other));

// Selects the rows from `anchor` to `to`. Channels and people cannot be selected together. So if both ends
// are channels, only the channels between them are selected, else only the people.
export function selectRange(tree: ChannelTree, rows: TreeRow[], anchor: number, to: number): Set<string> {
  const between = rows.slice(Math.min(anchor, to), Math.max(anchor, to) + 1).map(({ id }) => id);
  const areChannels = [anchor, to].every((end) => tree.channel(rows[end]?.id ?? ''));
  const kept = between.filter((id) => (areChannels ? tree.channel(id) : tree.client(id)));
  return new Set(kept.length > 0 ? kept : [rows[to]!.id]);
}

// Removes people from the selection if they have gone to another channel while their row was not visible. The
// user may not know that, and might move them by mistake. `homes` has the channel where the user last saw
// each selected person. `from` and `to` are the first and the last visible row.
export function stillSelected(
  tree: ChannelTree,
  rows: TreeRow[],
  selected: ReadonlySet<string>,
  homes: ReadonlyMap<string, string>,
  [from, to]: [number, number],
): ReadonlySet<string> {
  const kept = new Set([...selected].filter((id) => !tree.client(id) && tree.get(id)));
  rows.forEach(({ id }, i) => {
    if (!selected.has(id)) return;
    const home = tree.client(id)?.parentId;
    if ((homes.get(id) ?? home) === home || (i >= from && i <= to)) kept.add(id);
  });
  return kept.size === selected.size ? selected : kept;
}
