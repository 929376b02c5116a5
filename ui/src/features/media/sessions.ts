import { onEvent, request } from '../../backend/backend';
import { connections, onServer, type Server, serverById } from '../../stores/servers';
import { Session } from './session';

type Take = (server: Server, stream: string, track: MediaStreamTrack) => void;

const sessions = new Map<Server, Session>();
let take: Take = () => {};
let lost: (server: Server, hasWorked: boolean) => void = () => {};

// Who gets the tracks that come.
export function onTrack(taker: Take): void {
  take = taker;
}

// A session begins when something is to travel on it, and lasts until the connection ends.
export function sessionOf(server: Server): Session {
  return sessions.get(server) ?? begin(server, Promise.resolve());
}

// Where pictures got through they come back: a busy computer, or one that changes its network, needs several attempts.
const patience = 40_000; // ms since they last did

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

// `ended` hears of each server that is no longer connected, or gone; `broken` when only its session has failed,
// and a new one has taken its place: what has travelled there is to begin anew, unless it never got through.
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
