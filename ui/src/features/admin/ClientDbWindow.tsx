import './admin.css';
import { Ban, Mail, Shield, ShieldQuestion, Trash2 } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { errorText, request } from '../../backend/backend';
import { DataTable } from '../../components/DataTable';
import type { TableAction } from '../../components/tableActions';
import type { Column } from '../../components/tableRows';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import type { WindowProps } from '../feature';
import { askChannelGroup } from '../permissions/askChannelGroup';
import { permissionsFor, useMay } from '../../stores/rights';
import { banKnown } from './askBan';
import { askRemoval } from './askRemoval';
import type { KnownClient } from './channels';
import { openAbout } from './open';
import { ServerWindow } from '../../components/ServerWindow';
import { useList } from './useList';
import { momentText } from './words';

export default function ClientDbWindow({ params }: WindowProps) {
  return (
    <ServerWindow params={params} title={t('window.clientDb')}>
      {(server) => <ClientDb server={server} />}
    </ServerWindow>
  );
}

// The number of people in a full answer, which may also have slightly more. An answer with fewer people is
// the last one.
const pageSize = 2000;
const searchDelay = 400; // milliseconds

const idOf = ({ clientDatabaseId }: KnownClient) => String(clientDatabaseId);

function together(known: KnownClient[], more: KnownClient[]): KnownClient[] {
  const ids = new Set(known.map(idOf));
  return [...known, ...more.filter((each) => !ids.has(idOf(each)))];
}

function ClientDb({ server }: { server: Server }) {
  const may = useMay(server.id);
  const [pages, setPages] = useState(1);
  const [hasMore, setMore] = useState(false);
  const { rows, failure, reload } = useList(
    server,
    async (of) => {
      let all: KnownClient[] = [];
      for (let page = 0; page < pages; page++) {
        const found = await request('connection:list-client-db', { ...of, start: all.length });
        all = together(all, found);
        setMore(found.length >= pageSize);
        if (found.length < pageSize) break;
      }
      return all;
    },
    pages,
  );
  const search = useServerSearch(server, hasMore);
  const everybody = useMemo(() => rows && together(rows, search.people), [rows, search.people]);

  const columns = useMemo<Column<KnownClient>[]>(
    () => [
      {
        title: t('client.name'),
        width: 'minmax(120px, 2fr)',
        text: (row) => row.nickname,
      },
      {
        title: t('client.description'),
        width: 'minmax(60px, 1fr)',
        text: (row) => row.description ?? '',
        isExtra: true,
      },
      {
        title: t('client.lastSeen'),
        width: '120px',
        text: (row) => momentText(row.lastConnected),
        order: (row) => row.lastConnected,
      },
      {
        title: t('client.firstSeen'),
        width: '120px',
        text: (row) => momentText(row.created),
        order: (row) => row.created,
        isExtra: true,
      },
      {
        title: t('client.visits'),
        width: '70px',
        text: (row) => String(row.totalConnections),
        order: (row) => row.totalConnections,
      },
      { title: t('ban.ip'), width: 'minmax(80px, 1fr)', text: (row) => row.lastIp ?? '' },
      { title: t('ban.uid'), width: 'minmax(90px, 1.5fr)', text: (row) => row.uniqueId, isId: true },
    ],
    [],
  );

  const remove = (people: KnownClient[]) =>
    askRemoval({
      items: people,
      nameOf: ({ nickname }) => nickname,
      title:
        people.length === 1
          ? t('client.deleteTitle', { name: people[0]!.nickname })
          : t('client.deleteManyTitle', { count: people.length }),
      text: t('client.deleteText'),
      remove: ({ clientDatabaseId }) =>
        request('connection:delete-client-db', { ...onServer(server), clientDatabaseId }),
      after() {
        search.forget();
        void reload();
      },
    });
  const asPeople = (people: KnownClient[]) =>
    people.map(({ uniqueId, nickname }) => ({ uid: uniqueId, name: nickname }));

  const actions: TableAction<KnownClient>[] = [
    {
      label: t('message.write'),
      Icon: Mail,
      takes: 'some',
      needs: ['b_client_offline_textmessage_send'],
      run: (people) => openAbout(server, 'offlineMessageForm', asPeople(people)),
    },
    {
      label: t('adminTools.permissionOverview'),
      Icon: ShieldQuestion,
      takes: 'one',
      run: (people) => openAbout(server, 'permissionOverview', asPeople(people)),
    },
    {
      label: t('channelGroups.menu'),
      Icon: Shield,
      takes: 'some',
      needs: permissionsFor.changeMembers,
      run: (people) =>
        askChannelGroup(
          server,
          people.map(({ nickname, clientDatabaseId }) => ({
            name: nickname,
            databaseId: async () => clientDatabaseId,
          })),
        ),
    },
    {
      label: t('ban.menu'),
      Icon: Ban,
      takes: 'one',
      needs: ['b_client_ban_create'],
      run: ([person]) => person && banKnown(server, person.uniqueId, person.nickname),
    },
    {
      label: t('common.delete'),
      Icon: Trash2,
      takes: 'some',
      isDanger: true,
      needs: ['b_client_delete_dbproperties'],
      run: remove,
    },
    {
      label: t('complaint.menu'),
      takes: 'some',
      needs: ['i_client_complain_power'],
      run: (people) => openAbout(server, 'complaintForm', asPeople(people)),
    },
  ];
  return (
    <DataTable
      label={t('window.clientDb')}
      rows={everybody}
      failure={failure || search.failure}
      reload={() => void reload()}
      idOf={idOf}
      columns={columns}
      actions={actions}
      empty={t('client.none')}
      more={hasMore ? { label: t('client.more'), run: () => setPages(pages + 1) } : undefined}
      may={may}
      onSearch={search.look}
      note={search.isLooking ? t('client.searching') : hasMore ? t('client.notAll') : undefined}
    />
  );
}

// Searches for people in the server's database. The list in this window may not have loaded everybody yet.
function useServerSearch(server: Server, isNeeded: boolean) {
  const [people, setPeople] = useState<KnownClient[]>([]);
  const [failure, setFailure] = useState('');
  const [isLooking, setLooking] = useState(false);
  const wanted = useRef('');
  const timer = useRef(0);
  useEffect(() => () => clearTimeout(timer.current), []);

  async function find(text: string): Promise<void> {
    setLooking(true);
    try {
      const byUniqueId = /^[\w+/]{20,}=*$/.test(text);
      const found = await request('connection:find-client-db', {
        ...onServer(server),
        pattern: byUniqueId ? text : `%${text}%`,
        byUniqueId,
      });
      if (text !== wanted.current) return;
      setPeople((known) => together(known, found));
      setFailure('');
    } catch (error) {
      if (text === wanted.current) setFailure(errorText(error));
    } finally {
      if (text === wanted.current) setLooking(false);
    }
  }
  return {
    people,
    failure,
    isLooking,
    // Call this after people were deleted from the server's database. It repeats the search, so that the
    // results no longer contain them.
    forget(): void {
      setPeople([]);
      if (isNeeded && wanted.current.length > 1) void find(wanted.current);
    },
    look(text: string): void {
      wanted.current = text.trim();
      clearTimeout(timer.current);
      setLooking(false);
      if (isNeeded && wanted.current.length > 1)
        timer.current = window.setTimeout(() => void find(wanted.current), searchDelay);
    },
  };
}
