import { short } from '../../actions/connectLink';
import { joinChannel } from '../../actions/people';
import { errorText, onEvent } from '../../backend/backend';
import { hasEnded } from '../../backend/connection';
import { parseMarkup, plainText } from '../../components/markup/markup';
import { features } from '../../features';
import { channelsAt } from '../../features/invite/link';
import { trackWaiting } from '../../stores/asked';
import { announce, dismissNotice, showNotice } from '../../stores/dialogs';
import { runThrottled } from '../../stores/runThrottled';
import { connections, type Server, serverById, tabName } from '../../stores/servers';
import { t } from '../../texts';

// What to do once the page knows the user's channel on a server that they have just joined.
const arrivals = new Map<string, (server: Server) => void>(); // by connection id
// The newest notice about the user's channel on each server. It closes when they are in another channel.
const told = new Map<Server, number>();

// Tells users that they are in another channel if they have not chosen it, and in any case what the people
// there see of them. This works for every server: the microphone may be open on one that they do not look at.
export function watchOwnPlaces(): void {
  // `trackWaiting()` of the moment when the user connected, for each attempt
  const followed = new WeakMap<Server, ReturnType<typeof trackWaiting>>();
  const follow = () => {
    for (const server of told.keys()) if (serverById(server.id) !== server) forget(server);
    for (const { id } of connections.get().list) {
      const server = serverById(id);
      if (!server || followed.has(server)) continue;
      followed.set(server, trackWaiting());
      let { state } = server.status.get();
      server.status.subscribe(() => {
        const before = state;
        ({ state } = server.status.get());
        if (state === 'connecting' && hasEnded(before)) followed.set(server, trackWaiting());
      });
      followPlace(server);
    }
  };
  connections.subscribe(follow);
  follow();
  const arrived = (id: string, act: (server: Server) => void) => {
    arrivals.set(id, act);
    runThrottled(() => arrive(serverById(id))); // after the tree has been updated
  };
  onEvent('connection:on-channel-wished', ({ connectionId, channel }) =>
    arrived(connectionId, (server) => goToChannel(server, channel, followed.get(server))),
  );
  onEvent('connection:on-place-lost', ({ connectionId }) =>
    arrived(connectionId, (server) => tell(server, [nowIn(server), ...along(server)], false, true)),
  );
}

function arrive(server: Server | undefined): void {
  const act = server?.tree.self.get() && arrivals.get(server.id);
  if (!server || !act) return;
  arrivals.delete(server.id);
  act(server);
}

function forget(server: Server): void {
  dismissNotice(told.get(server) ?? 0);
  told.delete(server);
}

function followPlace(server: Server): void {
  let channel = server.tree.self.get()?.parentId;
  const look = () => {
    const before = channel;
    channel = server.tree.self.get()?.parentId;
    if (channel === before) return;
    const { moved, joining } = server;
    server.moved = '';
    if (!channel) return;
    const isChosen = joining === channel || !before;
    // `joining` is kept if somebody else has moved the user: the change that the user has asked for may still
    // come
    if (before && isChosen) server.joining = '';
    if (before) forget(server);
    const shown = along(server);
    // Users see in the tree where they are, so that is only announced to screen readers. But the tree does
    // not show who watches them from now on, so that needs a notice.
    if (isChosen && !(before && shown.length > 0)) announce(named(server, nowIn(server)));
    else tell(server, [(!isChosen && plainText(parseMarkup(moved))) || nowIn(server), ...shown]);
  };
  server.tree.self.subscribe(() => {
    look();
    arrive(server);
  });
}

// Moves the user to the channel that a link, a favorite or the user has named.
export function goToChannel(server: Server, way: string, isAwaited = trackWaiting()): void {
  const [channel, other] = channelsAt(server.tree, way);
  const failure = other ? 'channel.several' : 'refusal.channelUnknown';
  if (!channel || other) return tell(server, [`${short(way)}: ${t(failure)}`, nowIn(server)], true, true);
  if (channel.id === server.tree.self.get()?.parentId) return;
  const failed = (error: unknown) =>
    tell(server, [`${channel.name}: ${errorText(error)}`, nowIn(server)], true, true);
  joinChannel(server, channel.id, failed, isAwaited);
}

export const tellPlace = (server: Server): void => tell(server, [nowIn(server)]);

const nowIn = ({ tree }: Server): string =>
  t('channel.nowIn', { name: tree.get(tree.self.get()?.parentId ?? '')?.name ?? '' });

// What the people in the user's channel see of the user until they end it, such as a shared screen.
export const along = (server: Server): string[] =>
  features.flatMap(({ goesAlong }) => goesAlong?.(server) ?? []);

// Puts the name of the server before the text if there are several servers.
export function named({ id }: Server, text: string): string {
  const { list } = connections.get();
  const tab = list.length > 1 && list.find((each) => each.id === id);
  return tab ? `${tabName(tab)}: ${text}` : text;
}

function tell(server: Server, lines: string[], isFailure = false, stays = false): void {
  forget(server);
  told.set(server, showNotice(named(server, lines.join('\n')), isFailure, undefined, stays));
}
