import { onEvent } from '../../backend/backend';
import { connections, type Server, serverById } from '../../stores/servers';
import { Session } from './session';

type Take = (server: Server, stream: string, track: MediaStreamTrack) => void;

const sessions = new Map<Server, Session>();
let take: Take = () => {};

// Who gets the tracks that come.
export function onTrack(taker: Take): void {
  take = taker;
}

// The way to a server is made when something is to travel on it, and lasts until the connection ends.
export function sessionOf(server: Server): Session {
  let session = sessions.get(server);
  if (!session) {
    session = new Session(server, (stream, track) => take(server, stream, track));
    sessions.set(server, session);
  }
  return session;
}

export const hasSession = (server: Server): boolean => sessions.has(server);

// `ended` hears of each server that is no longer connected, or gone.
export function startSessions(ended: (server: Server) => void): void {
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
