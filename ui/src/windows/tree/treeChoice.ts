import { type ChannelTree, rootId, type TreeRow } from '../../stores/channelTree';

// Whether two nodes can be selected together: people can, and so can channels, but the server only alone.
export const goTogether = (tree: ChannelTree, id: string, other: string): boolean =>
  ![id, other].includes(rootId) && Boolean(tree.client(id)) === Boolean(tree.client(other));

// A range from one channel to another selects the channels between them. Every other range selects the
// people.
export function selectRange(tree: ChannelTree, rows: TreeRow[], anchor: number, to: number): Set<string> {
  const between = rows.slice(Math.min(anchor, to), Math.max(anchor, to) + 1).map(({ id }) => id);
  const areChannels = [anchor, to].every((end) => tree.channel(rows[end]?.id ?? ''));
  const kept = between.filter((id) => (areChannels ? tree.channel(id) : tree.client(id)));
  return new Set(kept.length > 0 ? kept : [rows[to]!.id]);
}

// Removes people from the selection who have moved where the user does not see them. Otherwise the user would
// move them with the others unnoticed. `homes` has the channel in which each selected person was, `from` and
// `to` are the first and the last visible row.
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
