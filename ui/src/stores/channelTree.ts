import { useCallback, useSyncExternalStore } from 'react';
import type {
  ClientFlag,
  ClientNode,
  FlatChannel,
  FlatNode,
  ServerNode,
  TreeNode,
  TreePatch,
} from '../backend/tree';
import { Store } from './store';

export const rootId = 'server-root';

export interface Talk {
  clientId: number;
  talking: boolean;
  whispering: boolean;
}

// The channels of one server and the people in them. Each is a node of the tree. Code can watch a single
// node, and is only notified when this node changes. `shape` changes when nodes are added, removed or moved.
export class ChannelTree {
  readonly shape = new Store(0);
  // The user's own node in the channel tree.
  readonly self = new Store<ClientNode | null>(null);
  // The other people whom the user can hear talking at the moment.
  readonly talking = new Store<ReadonlySet<string>>(new Set());
  private nodes = new Map<string, FlatNode>();
  private watchers = new Map<string, Set<() => void>>();
  private earlyPatches: TreePatch[] | null = [];

  get isLoaded(): boolean {
    return this.earlyPatches === null;
  }

  get = (id: string): FlatNode | undefined => this.nodes.get(id);

  channel(id: string): FlatChannel | undefined {
    const node = this.nodes.get(id);
    return node?.type === 'channel' ? node : undefined;
  }

  client(id: string): ClientNode | undefined {
    const node = this.nodes.get(id);
    return node && isClient(node) ? node : undefined;
  }

  clients(): ClientNode[] {
    return [...this.nodes.values()].filter(isClient);
  }

  // All channels, in the order of the tree from top to bottom.
  channels(): FlatChannel[] {
    return expandedRows(this, new Set()).flatMap(({ id }) => this.channel(id) ?? []);
  }

  clientByUid(uid: string): ClientNode | undefined {
    return this.clients().find(({ meta }) => meta.uid === uid);
  }

  watch(id: string, watcher: () => void): () => void {
    const those = this.watchers.get(id) ?? new Set();
    this.watchers.set(id, those.add(watcher));
    return () => {
      those.delete(watcher);
      if (those.size === 0 && this.watchers.get(id) === those) this.watchers.delete(id);
    };
  }

  replace(tree: ServerNode[]): void {
    const changed: FlatNode[] = [];
    const waiting: TreeNode[] = [...tree];
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      if ('children' in node) {
        changed.push({ ...node, children: node.children.map(({ id }) => id) } as FlatNode);
        waiting.push(...node.children);
      } else {
        changed.push(node);
      }
    }
    const present = new Set(changed.map(({ id }) => id));
    const early = this.earlyPatches ?? [];
    this.earlyPatches = null;
    this.patch({ changed, removed: [...this.nodes.keys()].filter((id) => !present.has(id)) });
    early.forEach((patch) => this.patch(patch));
  }

  patch(patch: TreePatch): void {
    // Patches that arrive before the complete tree are queued. They are applied once the tree is there.
    if (this.earlyPatches) {
      this.earlyPatches.push(patch);
      return;
    }
    const touched = new Set(patch.removed);
    let moved = false;
    for (const id of patch.removed) moved = this.nodes.delete(id) || moved;
    for (const node of patch.changed) {
      moved ||= !sameChildren(this.nodes.get(node.id), node);
      this.nodes.set(node.id, node);
      touched.add(node.id);
    }
    this.changed(touched);
    if (moved) this.shape.set(this.shape.get() + 1);
  }

  talk({ clientId, talking, whispering }: Talk): void {
    const id = `u-${clientId}`;
    const node = this.client(id);
    if (!node) return;
    const flags = node.flags.filter((flag) => flag !== 'talking' && flag !== 'whispering');
    const now: ClientFlag[] = [
      ...flags,
      ...(talking ? ['talking' as const] : []),
      ...(whispering ? ['whispering' as const] : []),
    ];
    this.nodes.set(id, { ...node, flags: now, meta: { ...node.meta, talking } });
    this.changed(new Set([id]));
  }

  clientsBelow(id: string): ClientNode[] {
    const node = this.nodes.get(id);
    if (!node || !('children' in node)) return [];
    return node.children.map((child) => this.client(child)).filter((client) => client !== undefined);
  }

  // The number of people in a channel, including all channels inside it.
  countPeople = (id: string): number =>
    expandedRows(this, new Set(), id).filter((row) => this.client(row.id)).length;

  private changed(ids: Set<string>): void {
    const self = this.self.get();
    if (!self || ids.has(self.id)) this.self.set(this.findSelf());
    this.followTalk(ids);
    for (const id of ids) this.watchers.get(id)?.forEach((watcher) => watcher());
  }

  private followTalk(ids: Set<string>): void {
    let talking = this.talking.get();
    for (const id of ids) {
      const meta = this.client(id)?.meta;
      const talks = meta?.talking === true && !meta.isSelf;
      if (talks === talking.has(id)) continue;
      talking = new Set(talks ? [...talking, id] : [...talking].filter((each) => each !== id));
    }
    this.talking.set(talking);
  }

  private findSelf(): ClientNode | null {
    const known = this.client(this.self.get()?.id ?? '');
    if (known?.meta.isSelf) return known;
    return this.clients().find(({ meta }) => meta.isSelf) ?? null;
  }
}

export function useNode(tree: ChannelTree, id: string): FlatNode | undefined {
  const watch = useCallback((watcher: () => void) => tree.watch(id, watcher), [tree, id]);
  return useSyncExternalStore(watch, () => tree.get(id));
}

export const isClient = (node: FlatNode): node is ClientNode => node.type === 'user' || node.type === 'bot';

function sameChildren(before: FlatNode | undefined, now: FlatNode): boolean {
  if (!before) return false;
  // People are compared by their unique ids. Their node ids contain the client number, which the server may
  // have given to another person since.
  if (isClient(before) && isClient(now)) return before.type === now.type && before.meta.uid === now.meta.uid;
  if (!('children' in before) || !('children' in now)) return false;
  return (
    before.children.length === now.children.length && before.children.every((id, i) => id === now.children[i])
  );
}

export interface TreeRow {
  id: string;
  depth: number;
}

// The visible rows, from top to bottom, without what lies below collapsed nodes.
export function expandedRows(tree: ChannelTree, collapsed: ReadonlySet<string>, top = rootId): TreeRow[] {
  const rows: TreeRow[] = [];
  const waiting: TreeRow[] = [{ id: top, depth: 0 }];
  const seen = new Set<string>();
  for (let row = waiting.pop(); row; row = waiting.pop()) {
    const node = tree.get(row.id);
    if (!node || seen.has(row.id)) continue;
    seen.add(row.id);
    rows.push(row);
    if (!('children' in node) || collapsed.has(node.id)) continue;
    for (let i = node.children.length - 1; i >= 0; i--)
      waiting.push({ id: node.children[i]!, depth: row.depth + 1 });
  }
  return rows;
}
