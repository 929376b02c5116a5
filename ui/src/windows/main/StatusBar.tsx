import { TransferStatus } from '../../features/files/TransferStatus';
import { News } from '../../features/news/News';
import { chooseItems } from '../../features/statusItems/items';
import { StatusItems } from '../../features/statusItems/StatusItems';
import { connections, type Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

export function StatusBar() {
  const { active } = useStore(connections);
  return (
    <footer
      className="status-bar"
      onContextMenu={(event) => {
        event.preventDefault();
        chooseItems();
      }}
    >
      {active ? <ServerStatus server={active} /> : <span>{t('status.none')}</span>}
      <News />
      {active && <PeopleCount server={active} />}
      <TransferStatus />
    </footer>
  );
}

function ServerStatus({ server }: { server: Server }) {
  const state = useStore(server.status, (status) => status.state);
  return (
    <>
      <span role="status">{t(`connection.${state}`)}</span>
      <StatusItems server={server} />
    </>
  );
}

function PeopleCount({ server }: { server: Server }) {
  const { state, info } = useStore(server.status);
  const people = useStore(server.tree.shape, () => server.tree.clients().length);
  if (!info || state !== 'connected') return null;
  return <span className="status-end">{t('status.people', { count: people, max: info.maxClients })}</span>;
}
