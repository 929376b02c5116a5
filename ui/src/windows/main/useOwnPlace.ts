import { useEffect, useRef } from 'react';
import { showNotice } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import type { ClientNode } from '../../backend/tree';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';

const nobody = new Store<ClientNode | null>(null);

// Whoever finds himself in another channel is told when he has not chosen it.
export function useOwnPlace(server: Server | null): void {
  const channel = useStore(server?.tree.self ?? nobody, (self) => self?.parentId);
  const before = useRef({ server, channel });
  useEffect(() => {
    const last = before.current;
    before.current = { server, channel };
    if (!server || !channel || last.server !== server || !last.channel || last.channel === channel) return;
    if (server.joining !== channel)
      showNotice(t('channel.nowIn', { name: server.tree.get(channel)?.name ?? '' }));
    server.joining = '';
  }, [server, channel]);
}
