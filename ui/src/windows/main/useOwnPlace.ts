import { useEffect, useRef } from 'react';
import { parseMarkup, plainText } from '../../components/markup/markup';
import { features } from '../../features';
import { showNotice } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import type { ClientNode } from '../../backend/tree';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';

const nobody = new Store<ClientNode | null>(null);

// Whoever finds himself in another channel is told when he has not chosen it, and what goes along with him.
export function useOwnPlace(server: Server | null): void {
  const channel = useStore(server?.tree.self ?? nobody, (self) => self?.parentId);
  const before = useRef({ server, channel });
  useEffect(() => {
    const last = before.current;
    before.current = { server, channel };
    if (!server) return;
    const { moved } = server;
    server.moved = '';
    if (!channel || last.server !== server || !last.channel || last.channel === channel) return;
    if (server.joining !== channel) {
      const what =
        plainText(parseMarkup(moved)) || t('channel.nowIn', { name: server.tree.get(channel)?.name ?? '' });
      const along = features.flatMap(({ goesAlong }) => goesAlong?.(server) ?? []);
      showNotice([what, ...along].join('\n'));
    }
    server.joining = '';
  }, [server, channel]);
}
