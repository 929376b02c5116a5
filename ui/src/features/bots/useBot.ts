import { useRef } from 'react';
import type { ClientNode } from '../../backend/tree';
import type { Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';

const noShape = new Store(0);

// The bot for which a window was opened. The bot is looked up only once, because its id contains the client
// number, which another client may get later.
export function useBot(server: Server | null, id: string | null): ClientNode | null {
  useStore(server?.tree.shape ?? noShape);
  const shown = useRef<ClientNode | null>(null);
  shown.current ??= server?.tree.client(id ?? '') ?? null;
  return shown.current;
}
