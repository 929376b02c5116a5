import { type ChannelTree, rootId, type TreeRow } from '../../stores/channelTree';

// People can be selected together, and so can channels; the server stands alone.
export const goTogether = (tree: ChannelTree, id: string, other: string): boolean =>
  ![id, other].includes(rootId) && Boolean(tree.client(id)) === Boolean(tree.client(other));

// A range from one channel to another keeps the channels between them, any other the people.
export function selectRange(tree: ChannelTree, rows: TreeRow[], anchor: number, to: number): Set<string> {
  const between = rows.slice(Math.min(anchor, to), Math.max(anchor, to) + 1).map(({ id }) => id);
  const areChannels = [anchor, to].every((end) => tree.channel(rows[end]?.id ?? ''));
  const kept = between.filter((id) => (areChannels ? tree.channel(id) : tree.client(id)));
  return new Set(kept.length > 0 ? kept : [rows[to]!.id]);
}

// Whoever was selected and has gone where the user does not see him: he would be moved with the others unnoticed.
// `homes` are the channels in which they were, `from` and `to` the first and the last row in sight.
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
