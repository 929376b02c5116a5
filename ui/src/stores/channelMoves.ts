import { type ChannelTree, rootId, type TreeRow, expandedRows } from './channelTree';

// The new position of moved channels: before or after the channel `target`, or inside it as its first
// channels.
export interface Landing {
  target: string;
  mode: 'before' | 'after' | 'into';
}

const isSpacer = (tree: ChannelTree, id: string): boolean =>
  tree.channel(id)?.flags.includes('spacer') ?? false;

function channelsIn(tree: ChannelTree, id: string): string[] {
  const node = tree.get(id);
  return node && 'children' in node ? node.children.filter((child) => tree.channel(child)) : [];
}

export function liesIn(
  tree: ChannelTree,
  id: string | null | undefined,
  channels: ReadonlySet<string>,
): boolean {
  for (let at = id; at; at = tree.get(at)?.parentId) {
    if (channels.has(at)) return true;
  }
  return false;
}

// Returns where dragged channels would be inserted if the user dropped them now. `index` is the row under the
// pointer. `part` is the pointer's height within this row, from 0 (top) to 1 (bottom). Near the top or bottom
// of a row, channels are inserted before or after it, and in the middle into it.
export function landingAt(
  tree: ChannelTree,
  rows: TreeRow[],
  moving: ReadonlySet<string>,
  index: number,
  part: number,
): Landing | null {
  const landing = anyLandingAt(tree, rows, index, part);
  return landing.target && !liesIn(tree, landing.target, moving) ? landing : null;
}

function anyLandingAt(tree: ChannelTree, rows: TreeRow[], index: number, part: number): Landing {
  const row = rows[index];
  const top = channelsIn(tree, rootId);
  if (!row) return { target: top.at(-1) ?? '', mode: 'after' };
  if (row.id === rootId) return { target: top[0] ?? '', mode: 'before' };
  // The tree lists the people of a channel first, and then the channels inside it.
  const home = tree.client(row.id)?.parentId;
  if (home) return { target: home, mode: channelsIn(tree, home).length > 0 ? 'into' : 'after' };
  const edge = isSpacer(tree, row.id) ? 0.5 : 0.3;
  const isOpen = (rows[index + 1]?.depth ?? 0) > row.depth;
  const mode = part < edge ? 'before' : part >= 1 - edge && !isOpen ? 'after' : 'into';
  return { target: row.id, mode };
}

// The line that shows where dragged channels will be inserted: above the row `index`, indented by `depth`.
// null if they go into a channel.
export function lineOf(rows: TreeRow[], { target, mode }: Landing): { index: number; depth: number } | null {
  let index = rows.findIndex(({ id }) => id === target);
  const depth = rows[index]?.depth;
  if (depth === undefined || mode === 'into') return null;
  if (mode === 'after')
    do index++;
    while ((rows[index]?.depth ?? 0) > depth);
  return { index, depth };
}

// Returns the selected channels in the order of the tree, without selected people.
export const channelsAmong = (tree: ChannelTree, ids: ReadonlySet<string>): string[] =>
  expandedRows(tree, new Set()).flatMap(({ id }) => (ids.has(id) && tree.channel(id) ? id : []));

export type Step = 'up' | 'down' | 'in' | 'out';

// Moves channels without a mouse, one step at a time: past a sibling, into the sibling above as its last
// channel, or out of the parent channel.
export function landingAfter(tree: ChannelTree, moving: string[], step: Step): Landing | null {
  const around = tree.get(moving[0] ?? '')?.parentId ?? '';
  const siblings = channelsIn(tree, around);
  const places = moving.map((id) => siblings.indexOf(id));
  if (places.includes(-1)) return null;
  const above = siblings[Math.min(...places) - 1];
  const below = siblings[Math.max(...places) + 1];
  if (step === 'up') return above ? { target: above, mode: 'before' } : null;
  if (step === 'down') return below ? { target: below, mode: 'after' } : null;
  if (step === 'out') return tree.channel(around) ? { target: around, mode: 'after' } : null;
  if (!above || isSpacer(tree, above)) return null;
  const last = channelsIn(tree, above).at(-1);
  return last ? { target: last, mode: 'after' } : { target: above, mode: 'into' };
}
