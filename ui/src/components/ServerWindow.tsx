import { Unplug } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { tellWindow } from '../backend/backend';
import { EmptyState } from './EmptyState';
import { WindowFrame } from './WindowFrame';
import { connections, onServer, type Server, serverById, startServers, tabName } from '../stores/servers';
import { useStore } from '../stores/store';
import { t } from '../texts';

startServers();

interface ServerWindowProps {
  params: URLSearchParams;
  title: string;
  onlyClose?: boolean;
  children: (server: Server) => ReactNode;
}

// A window about one server. It keeps showing this server when another tab becomes active.
export function ServerWindow({ params, title, onlyClose, children }: ServerWindowProps) {
  const server = useServer(params);
  const name = useServerName(server);
  return (
    <WindowFrame title={name ? `${title}: ${name}` : title} className="admin" onlyClose={onlyClose}>
      {server && name !== undefined ? children(server) : <NoServer wasThere={server !== null} />}
    </WindowFrame>
  );
}

// Shown in place of a window's content if there is no server, or if its tab is gone.
export const NoServer = ({ wasThere }: { wasThere: boolean }) => (
  <EmptyState Icon={Unplug}>
    <p role="alert">{t(wasThere ? 'admin.serverGone' : 'failure.noServer')}</p>
    <p>{t('admin.openAnew')}</p>
    <button className="kq-btn" onClick={() => tellWindow('plugin:window|close')}>
      {t('common.close')}
    </button>
  </EmptyState>
);

// Returns the name of the server's tab. Returns undefined if this tab was closed or has connected to another
// server.
export function useServerName(server: Server | null): string | undefined {
  const { list } = useStore(connections);
  const tab = server && serverById(server.id) === server && list.find(({ id }) => id === server.id);
  return tab ? tabName(tab, list) : undefined;
}

export function useServer(params: URLSearchParams): Server | null {
  const { active } = useStore(connections);
  const id = params.get('connectionId');
  const shown = useRef<Server | null>(null);
  shown.current ??= (id ? serverById(id) : active) ?? null;
  return shown.current;
}

// Requests about a server contain its `connectionId`. This hook returns a function that adds the id of this
// window's server. Until the page has loaded its list of servers, the id comes from the window's route.
export function useOnServer(params: URLSearchParams): () => { connectionId?: string } {
  const server = useRef<Server | null>(null);
  server.current = useServer(params);
  return () =>
    server.current ? onServer(server.current) : { connectionId: params.get('connectionId') ?? undefined };
}
