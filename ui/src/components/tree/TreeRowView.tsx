import { ChevronDown, ChevronRight, Hash, Lock, Megaphone, Server as ServerIcon, Users } from 'lucide-react';
import { memo, useCallback, useSyncExternalStore } from 'react';
import type { ClientNode, FlatChannel, FlatNode } from '../../backend/tree';
import { type ChannelTree, isClient } from '../../stores/channelTree';
import { t } from '../../texts';
import { ClientBadges, ClientLight, clientStates, useMutedForMe } from './ClientState';

export const rowHeight = 26;
export const rowId = (id: string): string => `row-${id}`;

interface TreeRowProps {
  tree: ChannelTree;
  id: string;
  index: number;
  depth: number;
  isSelected: boolean;
  isCurrent: boolean;
  isCollapsed: boolean;
  isDropTarget: boolean;
}

export function useNode(tree: ChannelTree, id: string): FlatNode | undefined {
  const watch = useCallback((watcher: () => void) => tree.watch(id, watcher), [tree, id]);
  return useSyncExternalStore(watch, () => tree.get(id));
}

// Watches its own node: when somebody talks, this one row is drawn anew and nothing else.
export const TreeRowView = memo(function TreeRowView(props: TreeRowProps) {
  const { tree, id, index, depth, isSelected, isCurrent, isCollapsed, isDropTarget } = props;
  const node = useNode(tree, id);
  const client = node && isClient(node) ? node : null;
  const isMutedForMe = useMutedForMe(client);
  if (!node) return null;

  const channel = node.type === 'channel' ? node : null;
  const isSpacer = channel?.flags.includes('spacer') ?? false;
  const hasChildren = 'children' in node && node.children.length > 0;
  const states = client ? clientStates(client, isMutedForMe) : channel ? channelStates(channel) : [];
  const classes = [
    'tree-row',
    node.type === 'bot' ? 'user' : node.type,
    isSpacer && 'spacer',
    isSelected && 'selected',
    isCurrent && 'current',
    isDropTarget && 'drop-target',
    client?.flags.includes('talking') && 'talking',
    client?.meta.isSelf && 'self',
    channel?.flags.includes('own-channel') && 'own-channel',
  ];

  return (
    <div
      id={rowId(id)}
      className={classes.filter(Boolean).join(' ')}
      data-index={index}
      role="treeitem"
      aria-level={depth + 1}
      aria-selected={isSelected}
      aria-expanded={hasChildren ? !isCollapsed : undefined}
      aria-label={[node.name, ...states].join(', ')}
      title={isSpacer ? undefined : [node.name, ...states].join('\n')}
      draggable={client !== null || channel !== null}
      style={{ top: index * rowHeight, height: rowHeight, paddingInlineStart: 6 + depth * 14 }}
    >
      <span className="tree-toggle">
        {hasChildren && !isSpacer && (isCollapsed ? <ChevronRight size={13} /> : <ChevronDown size={13} />)}
      </span>
      {client ? (
        <ClientRow client={client} isMutedForMe={isMutedForMe} />
      ) : channel ? (
        <ChannelRow channel={channel} />
      ) : (
        <ServerRow name={node.name} />
      )}
    </div>
  );
});

function ClientRow({ client, isMutedForMe }: { client: ClientNode; isMutedForMe: boolean }) {
  return (
    <>
      <ClientLight client={client} />
      <span className="tree-name" dir="auto">
        {client.name}
      </span>
      <span className="tree-badges">
        <ClientBadges client={client} isMutedForMe={isMutedForMe} />
      </span>
    </>
  );
}

function ServerRow({ name }: { name: string }) {
  return (
    <>
      <ServerIcon size={14} aria-hidden />
      <span className="tree-name" dir="auto">
        {name}
      </span>
    </>
  );
}

function ChannelRow({ channel }: { channel: FlatChannel }) {
  const { flags, name } = channel;
  if (flags.includes('align-repetitive')) {
    return <span className="tree-name">{name.repeat(Math.ceil(200 / Math.max(1, name.length)))}</span>;
  }
  if (flags.includes('spacer')) {
    const align = flags.includes('align-center') ? 'center' : flags.includes('align-right') ? 'end' : 'start';
    return (
      <span className="tree-name" style={{ textAlign: align }}>
        {name}
      </span>
    );
  }
  const Icon = flags.includes('password') ? Lock : flags.includes('moderated') ? Megaphone : Hash;
  return (
    <>
      <Icon size={14} aria-hidden />
      <span className="tree-name" dir="auto">
        {name}
      </span>
      <span className="tree-badges">
        {flags.includes('full') && <Users size={13} className="full" aria-hidden />}
      </span>
    </>
  );
}

export function channelStates({ flags }: FlatChannel): string[] {
  const states = [];
  if (flags.includes('own-channel')) states.push(t('channel.own'));
  if (flags.includes('password')) states.push(t('channel.password'));
  if (flags.includes('moderated')) states.push(t('channel.moderated'));
  if (flags.includes('full')) states.push(t('channel.full'));
  return states;
}
