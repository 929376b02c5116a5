import { send } from '../backend/backend';
import type { ClientNode } from '../backend/tree';
import { connections, type Server, serverById } from './servers';
import { type LocalAudio, settings } from './settings';

// How loud the user hears somebody belongs to the person, but the voice engine knows only numbers that servers
// give to others later. So it is told whenever a person with a setting appears, and also when his number has
// gone to somebody without one.

const usual: LocalAudio = { volume: 100, muted: false };

export class LocalAudioSender {
  private told = new Map<number, LocalAudio>();

  constructor(private tell: (clientId: number, audio: LocalAudio) => void) {}

  update(clients: ClientNode[], wishes: Record<string, LocalAudio>): void {
    for (const { clid: clientId, uid } of clients.map(({ meta }) => meta)) {
      const wish = (uid && wishes[uid]) || usual;
      const known = this.told.get(clientId) ?? usual;
      if (wish.volume === known.volume && wish.muted === known.muted) continue;
      this.told.set(clientId, wish);
      this.tell(clientId, wish);
    }
  }
}

export function startLocalAudio(): void {
  // Nothing here may hold on to a server: it goes with its tab.
  const updates = new WeakMap<Server, () => void>();
  const follow = (server: Server) => {
    const sender = new LocalAudioSender((clientId, { volume, muted }) =>
      send('voice:set-client-local-audio', {
        connectionId: server.id,
        clientId,
        volume,
        muted,
        latencyMs: 0,
      }),
    );
    const update = () => sender.update(server.tree.clients(), settings.get().people);
    server.tree.shape.subscribe(update);
    updates.set(server, update);
    return update;
  };
  const updateAll = () => {
    for (const { id } of connections.get().list) {
      const server = serverById(id);
      if (server) (updates.get(server) ?? follow(server))();
    }
  };
  connections.subscribe(updateAll);
  settings.subscribe(updateAll);
  updateAll();
}
