import type { ChatMessage } from '../../backend/chat';
import { useNode } from '../../stores/channelTree';
import { type ChannelTree, isClient } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { Avatar } from '../../components/pictures/Avatar';

// A cache of people's avatars on a server. People who have left keep their avatars beside their messages.
interface Faces {
  // `tree.shape` changes when people come or leave. This is its value from the time when `ids` was created.
  // If the two are different, `ids` is created again.
  shape: number;
  ids: Map<string, string>; // id of each person's node in the channel tree, by the person's unique id
  hashes: Map<string, string | null>;
}
const faces = new WeakMap<ChannelTree, Faces>();

function facesOf(tree: ChannelTree): Faces {
  const shape = tree.shape.get();
  let known = faces.get(tree);
  if (known?.shape === shape) return known;
  const ids = new Map(tree.clients().map(({ id, meta }) => [meta.uid ?? '', id]));
  faces.set(tree, (known = { shape, ids, hashes: known?.hashes ?? new Map() }));
  return known;
}

export function AuthorAvatar({ server, message }: { server: Server; message: ChatMessage }) {
  const { author, authorUid = '' } = message;
  const id = useStore(server.tree.shape, () => facesOf(server.tree).ids.get(authorUid) ?? '');
  const node = useNode(server.tree, id);
  const { hashes } = facesOf(server.tree);
  if (node && isClient(node)) hashes.set(authorUid, node.meta.avatarHash);
  return (
    <Avatar
      connectionId={server.id}
      name={author}
      uniqueId={authorUid}
      avatarHash={hashes.get(authorUid)}
      size={32}
    />
  );
}
