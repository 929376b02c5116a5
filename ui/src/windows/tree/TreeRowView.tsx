import { ChevronDown, ChevronRight, Hash, Lock, Megaphone, Server, Users } from 'lucide-react';
import { memo } from 'react';
import type { ClientNode, FlatChannel, RemoteIcon } from '../../backend/tree';
import { ServerIcon } from '../../components/pictures/ServerIcon';
import { tipFace } from '../../components/pictures/tipFace';
import { type ChannelTree, isClient, useNode } from '../../stores/channelTree';
import { shownName, formatWhole } from '../../components/words';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import {
  channelStates,
  ClientBadges,
  ClientLight,
  clientStates,
  useMutedForMe,
} from '../../components/ClientState';

export const rowHeight = 26;

interface TreeRowProps {
  connectionId: string;
  tree: ChannelTree;
  id: string;
  'data-index': number;
  tabIndex: number;
  depth: number;
  isSelected: boolean;
  isCollapsed: boolean;
  isDropTarget: boolean;
}

// A row of the channel tree. Each row only subscribes to its own channel or person: when a person starts
// talking, only their row is rendered again.
export const TreeRowView = memo(function TreeRowView(props: TreeRowProps) {
  const { connectionId, tree, id, depth, isSelected, isCollapsed, isDropTarget, ...place } = props;
  const node = useNode(tree, id);
  const client = node && isClient(node) ? node : null;
  const isMutedForMe = useMutedForMe(client);
  // The number of people in a collapsed channel, so that it does not look empty.
  const inside = useStore(tree.shape, () => (isCollapsed ? tree.countPeople(id) : 0));
  if (!node) return null;

  const channel = node.type === 'channel' ? node : null;
  const isSpacer = channel?.flags.includes('spacer') ?? false;
  const name = shownName(node.name);
  const hasChildren = 'children' in node && node.children.length > 0;
  const states = client ? clientStates(client, isMutedForMe) : channel ? channelStates(channel) : [];
  if (inside > 0) states.push(`${t('info.people')}: ${formatWhole(inside)}`);
  const classes = [
    'tree-row',
    node.type === 'bot' ? 'user' : node.type,
    isSpacer && 'spacer',
    isSelected && 'selected',
    isDropTarget && 'drop-target',
    client?.flags.includes('talking') && 'talking',
    client?.meta.isSelf && 'self',
    channel?.flags.includes('own-channel') && 'own-channel',
  ];

  return (
    <div
      id={`row-${id}`}
      className={classes.filter(Boolean).join(' ')}
      {...place}
      role="treeitem"
      aria-level={depth + 1}
      aria-selected={isSelected}
      aria-expanded={hasChildren ? !isCollapsed : undefined}
      aria-label={[name, ...states].join(', ')}
      data-tip={isSpacer ? undefined : [name, ...states].join('\n')}
      data-face={client ? tipFace(connectionId, client) : undefined}
      draggable={client !== null || channel !== null}
      style={{ top: place['data-index'] * rowHeight, height: rowHeight, paddingInlineStart: 6 + depth * 14 }}
    >
      {/* Hidden from screen readers, which should read the row's `aria-label` instead. */}
      <div className="tree-parts" aria-hidden>
        <span className="tree-toggle">
          {hasChildren && !isSpacer && (isCollapsed ? <ChevronRight size={13} /> : <ChevronDown size={13} />)}
        </span>
        {client ? (
          <ClientRow connectionId={connectionId} client={client} isMutedForMe={isMutedForMe} />
        ) : channel ? (
          <ChannelRow connectionId={connectionId} channel={channel} inside={inside} />
        ) : (
          <ServerRow
            connectionId={connectionId}
            name={name}
            icon={node.type === 'server' ? node.meta?.remoteIcon : null}
          />
        )}
      </div>
    </div>
  );
});

const mostIcons = 8;

// The icons of a person and their groups, or the icon of a channel. If there is too little space, the icons
// are cut off first, and then the name.
function RowIcons({ connectionId, icons }: { connectionId: string; icons: RemoteIcon[] }) {
  if (icons.length === 0) return null;
  return (
    <span className="tree-icons">
      {icons.slice(0, mostIcons).map(({ iconId, serverUniqueId, title }, i) => (
        <ServerIcon
          key={i}
          connectionId={connectionId}
          iconId={iconId}
          serverUniqueId={serverUniqueId}
          title={title}
        />
      ))}
    </span>
  );
}

interface ClientRowProps {
  connectionId: string;
  client: ClientNode;
  isMutedForMe: boolean;
}

function ClientRow({ connectionId, client, isMutedForMe }: ClientRowProps) {
  return (
    <>
      <ClientLight connectionId={connectionId} client={client} />
      <span className="tree-name" dir="auto">
        {shownName(client.name)}
      </span>
      <span className="tree-badges">
        <ClientBadges client={client} isMutedForMe={isMutedForMe} />
      </span>
      <RowIcons connectionId={connectionId} icons={client.meta.trailingIcons} />
    </>
  );
}

interface ServerRowProps {
  connectionId: string;
  name: string;
  icon: RemoteIcon | null | undefined;
}

function ServerRow({ connectionId, name, icon }: ServerRowProps) {
  return (
    <>
      {icon ? (
        <ServerIcon connectionId={connectionId} iconId={icon.iconId} serverUniqueId={icon.serverUniqueId} />
      ) : (
        <Server size={14} aria-hidden />
      )}
      <span className="tree-name" dir="auto">
        {name}
      </span>
    </>
  );
}

interface ChannelRowProps {
  connectionId: string;
  channel: FlatChannel;
  inside: number;
}

function ChannelRow({ connectionId, channel, inside }: ChannelRowProps) {
  const { flags, name, meta } = channel;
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
        {shownName(name)}
      </span>
      <span className="tree-badges">
        {inside > 0 && <span className="inside">{formatWhole(inside)}</span>}
        {flags.includes('full') && <Users size={13} className="full" aria-hidden />}
      </span>
      <RowIcons connectionId={connectionId} icons={meta.trailingIcons} />
    </>
  );
}
