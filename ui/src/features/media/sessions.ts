import { onEvent, request } from '../../backend/backend';
import { connections, onServer, type Server, serverById } from '../../stores/servers';
import { Session } from './session';

type Take = (server: Server, stream: string, track: MediaStreamTrack) => void;

const sessions = new Map<Server, Session>();
let take: Take = () => {};
let lost: (server: Server, hasWorked: boolean) => void = () => {};

// Sets the function that receives the incoming tracks.
export function onTrack(taker: Take): void {
  take = taker;
}

// The session is created when something is first shared or watched, and lasts until the connection to the
// server ends.
export function sessionOf(server: Server): Session {
  return sessions.get(server) ?? begin(server, Promise.resolve());
}

// If pictures got through recently, the streams of a failed session start again in a new one. A busy
// computer, or one that changes its network, may need several attempts.
const patience = 40_000; // ms since pictures last got through

function begin(server: Server, ready: Promise<unknown>, workedAt = -Infinity): Session {
  const renew = (hasWorked: boolean) => {
    const lastWorked = hasWorked ? performance.now() : workedAt;
    sessions.get(server)?.close();
    begin(server, request('media:rtc-session-reset', onServer(server)), lastWorked);
    lost(server, performance.now() - lastWorked < patience);
  };
  const session = new Session(server, (stream, track) => take(server, stream, track), renew, ready);
  sessions.set(server, session);
  return session;
}

export const hasSession = (server: Server): boolean => sessions.has(server);

// `ended` is called for each server that is no longer connected or whose tab is closed. `broken` is called
// when only the WebRTC session has failed and a new one has taken its place: all streams have to start again
// there, unless they never got through.
export function startSessions(ended: (server: Server) => void, broken: typeof lost): void {
  lost = broken;
  const known = new Set<Server>();
  const look = () => {
    for (const { id } of connections.get().list) {
      const server = serverById(id);
      if (server?.status.get().state === 'connected') known.add(server);
    }
    for (const server of known) {
      if (serverById(server.id) === server && server.status.get().state === 'connected') continue;
      known.delete(server);
      ended(server);
      sessions.get(server)?.close();
      sessions.delete(server);
    }
  };
  connections.subscribe(look);
  onEvent('connection:on-state-changed', () => queueMicrotask(look));
  look();
}
