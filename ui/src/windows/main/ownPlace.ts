import { short } from '../../actions/connectLink';
import { joinChannel } from '../../actions/people';
import { errorText, onEvent } from '../../backend/backend';
import { hasEnded } from '../../backend/connection';
import { parseMarkup, plainText } from '../../components/markup/markup';
import { features } from '../../features';
import { channelsAt } from '../../features/invite/link';
import { atPress } from '../../stores/asked';
import { announce, dismissNotice, showNotice } from '../../stores/dialogs';
import { paced } from '../../stores/paced';
import { connections, type Server, serverById, tabName } from '../../stores/servers';
import { t } from '../../texts';

// What is to be done once the page knows where the user is on a server to which he has just come.
const arrivals = new Map<string, (server: Server) => void>(); // by connection
// The newest notice about his place there: it goes once he is elsewhere.
const told = new Map<Server, number>();

// A user who comes into another channel is told when they have not chosen it, and always what goes along with them. On
// every server: the microphone may be open on one that they do not look at.
export function watchOwnPlaces(): void {
  const followed = new WeakMap<Server, ReturnType<typeof atPress>>(); // he has pressed something to come there, each time
  const follow = () => {
    for (const server of told.keys()) if (serverById(server.id) !== server) forget(server);
    for (const { id } of connections.get().list) {
      const server = serverById(id);
      if (!server || followed.has(server)) continue;
      followed.set(server, atPress());
      let { state } = server.status.get();
      server.status.subscribe(() => {
        const before = state;
        ({ state } = server.status.get());
        if (state === 'connecting' && hasEnded(before)) followed.set(server, atPress());
      });
      followPlace(server);
    }
  };
  connections.subscribe(follow);
  follow();
  const arrived = (id: string, act: (server: Server) => void) => {
    arrivals.set(id, act);
    paced(() => arrive(serverById(id))); // after the tree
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
    if (before && isChosen) server.joining = ''; // he may have turned round on his way, and be on it still
    if (before) forget(server);
    const shown = along(server);
    // Users who see find themselves in the tree, but not who watches them from now on.
    if (isChosen && !(before && shown.length > 0)) announce(named(server, nowIn(server)));
    else tell(server, [(!isChosen && plainText(parseMarkup(moved))) || nowIn(server), ...shown]);
  };
  server.tree.self.subscribe(() => {
    look();
    arrive(server);
  });
}

// To the channel that a link, a favorite or the user himself has named.
export function goToChannel(server: Server, way: string, isAwaited = atPress()): void {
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

// What the people there see of the user as long as the user does not end it.
export const along = (server: Server): string[] =>
  features.flatMap(({ goesAlong }) => goesAlong?.(server) ?? []);

// Where there are several servers, with the name of the one that is meant.
export function named({ id }: Server, text: string): string {
  const { list } = connections.get();
  const tab = list.length > 1 && list.find((each) => each.id === id);
  return tab ? `${tabName(tab)}: ${text}` : text;
}

function tell(server: Server, lines: string[], isFailure = false, stays = false): void {
  forget(server);
  told.set(server, showNotice(named(server, lines.join('\n')), isFailure, undefined, stays));
}
