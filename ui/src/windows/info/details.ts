import { onEvent, quietly, request } from '../../backend/backend';
import { rootId } from '../../stores/channelTree';
import type { Server } from '../../stores/servers';
import type { ChannelInfo, UserInfo } from '../../backend/info';

// The data for the info panel: the id of a node in the channel tree, and details that are not in the tree.
export interface Details {
  id: string;
  user?: UserInfo | null;
  channel?: ChannelInfo | null;
}

// Milliseconds from the selection of a person or channel until their details are requested. The user may just
// be moving through the tree with the arrow keys.
const rest = 250;
const pause = 30_000;

// Loads the details of a person or channel, and calls `take` with them: at once, and again after each change.
// Call the returned function to stop these updates.
export function follow(server: Server, id: string, take: (details: Details) => void): () => void {
  const connectionId = server.id;
  const isUser = id.startsWith('u-');
  let asking: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;
  let isConnected = false;
  const tell = (part: Omit<Details, 'id'>) => void (isOver || take({ id, ...part }));
  const known = async () =>
    isUser
      ? tell({ user: await request('connection:get-user-info', { connectionId, userId: id }) })
      : tell({ channel: await request('connection:get-channel-info', { connectionId, channelId: id }) });
  const ask = async () => {
    if (isOver || !isConnected) return;
    if (!isUser) {
      return tell({
        channel: await request('connection:refresh-channel-info', { connectionId, channelId: id }),
      });
    }
    // A person's ping changes all the time. So the details are requested every 30 s, but only while this
    // window has the focus.
    asking = setTimeout(() => quietly(ask()), pause);
    if (document.hasFocus()) {
      tell({ user: await request('connection:refresh-user-info', { connectionId, userId: id }) });
    }
  };
  // The backend only reports changes of the selected node. So it is told after each login which node is
  // selected.
  const begin = () => {
    if (isConnected === (server.status.get().state === 'connected')) return;
    isConnected = !isConnected;
    clearTimeout(asking);
    if (!isConnected) return;
    quietly(request('connection:select-node', { connectionId, nodeId: id }));
    if (id !== rootId) asking = setTimeout(() => quietly(ask()), rest);
  };

  const ends = [
    server.status.subscribe(begin),
    onEvent('connection:on-user-info-changed', ({ connectionId: from, userInfo: user }) => {
      if (from === connectionId && user.id === id) tell({ user });
    }),
    onEvent('connection:on-channel-info-changed', ({ connectionId: from, channelInfo: channel }) => {
      if (from === connectionId && channel.id === id) tell({ channel });
    }),
    () => clearTimeout(asking),
  ];
  begin();
  if (id === rootId) tell({});
  else void known().catch(() => tell({}));
  return () => {
    isOver = true;
    ends.forEach((end) => end());
  };
}

export type Quality = 'good' | 'fair' | 'poor';
export const qualityOf = (ping: number): Quality => (ping < 100 ? 'good' : ping < 250 ? 'fair' : 'poor');
