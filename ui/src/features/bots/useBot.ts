import { useRef } from 'react';
import type { ClientNode } from '../../backend/tree';
import type { Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';

const noShape = new Store(0);

// The bot for which a window was opened. The window gets the bot's client number and looks it up only once,
// because another client may have the same number later.
export function useBot(server: Server | null, id: string | null): ClientNode | null {
  useStore(server?.tree.shape ?? noShape);
  const shown = useRef<ClientNode | null>(null);
  shown.current ??= server?.tree.client(id ?? '') ?? null;
  return shown.current;
}
