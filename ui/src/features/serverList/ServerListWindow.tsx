import './serverList.css';
import { Plug, Star } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { connectFavorite } from '../../actions/connect';
import { request } from '../../backend/backend';
import { DataTable } from '../../components/DataTable';
import type { TableAction } from '../../components/tableActions';
import type { Column } from '../../components/tableRows';
import { useWork } from '../../components/useWork';
import { WindowFrame } from '../../components/WindowFrame';
import { isAmong } from '../../stores/bookmarks';
import { run, showNotice } from '../../stores/dialogs';
import { useService } from '../../stores/services';
import { t } from '../../texts';
import { type PublicServer, readPublicServers } from './publicServers';

export default function ServerListWindow() {
  const [rows, setRows] = useState<PublicServer[] | null>(null);
  const { error, work } = useWork();
  const hasList = useService('serverList');
  const read = () =>
    void work(async () => {
      const servers = readPublicServers(await request('weblist:list-servers'));
      if (servers) return setRows(servers);
      throw new Error(t(hasList ? 'serverList.noAnswer' : 'serverList.noService'));
    });
  useEffect(read, [hasList]);

  const columns = useMemo<Column<PublicServer>[]>(
    () => [
      {
        title: t('serverList.name'),
        width: 'minmax(160px, 2fr)',
        text: ({ name }) => name,
      },
      { title: t('connect.address'), width: 'minmax(160px, 1fr)', text: ({ address }) => address },
      {
        title: t('serverList.people'),
        width: '130px',
        text: peopleText,
        order: ({ people }) => people ?? -1,
      },
    ],
    [],
  );
  const actions: TableAction<PublicServer>[] = [
    {
      label: t('connect.connect'),
      Icon: Plug,
      takes: 'one',
      isMain: true,
      run: ([server]) => server && run(connectFavorite({ address: server.address, label: server.name })),
    },
    {
      label: t('serverList.save'),
      Icon: Star,
      takes: 'one',
      run: ([server]) => server && run(save(server)),
    },
  ];
  return (
    <WindowFrame title={t('serverList.windowTitle')} className="server-list">
      <DataTable
        label={t('serverList.windowTitle')}
        rows={rows}
        failure={error}
        reload={read}
        idOf={({ address }) => address}
        columns={columns}
        actions={actions}
        sorting={{ column: 2, isDown: true }}
        empty={t('serverList.none')}
      />
    </WindowFrame>
  );
}

function peopleText({ people, most }: PublicServer): string {
  if (people === null) return '';
  return most === null ? String(people) : t('table.some', { count: people, all: most });
}

async function save({ name, address }: PublicServer): Promise<void> {
  const saved = await request('bookmarks:list');
  if (!isAmong(saved, address)) await request('bookmarks:save', { id: '', label: name, address });
  showNotice(t('favorites.saved', { name }));
}
