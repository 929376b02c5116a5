import './admin.css';
import { ArrowLeft, Ban as BanIcon, History, Pencil, Undo2 } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { errorText, quietly, request } from '../../backend/backend';
import { DataTable } from '../../components/DataTable';
import type { TableAction } from '../../components/tableActions';
import { useEscape } from '../../components/useEscape';
import type { Column } from '../../components/tableRows';
import { run, showFailure } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { namesText, t } from '../../texts';
import type { WindowProps } from '../feature';
import { may, useMay } from '../../stores/rights';
import { peopleBehind, stillBanned } from './addresses';
import { addBan, askBanRule } from './askBan';
import { askRemoval } from './askRemoval';
import { banFacts, type BanGroup, groupBans, banText, endOf, timeLeft } from './bans';
import type { BanTrigger, KnownClient } from './channels';
import { durationText } from './DurationField';
import { FactGrid } from './FactGrid';
import { ServerWindow } from '../../components/ServerWindow';
import { useFreshList, useList } from './useList';
import { momentText } from './words';

export default function BanListWindow({ params }: WindowProps) {
  return (
    <ServerWindow params={params} title={t('window.banList')}>
      {(server) => <BanList server={server} />}
    </ServerWindow>
  );
}

const mayUndo = ['b_client_ban_delete', 'b_client_ban_delete_own'];

// If the names of more than 20 banned people are missing, the list of all known people is loaded. This is
// faster, because each request returns 200 people. Otherwise each name is requested separately.
const few = 20;

const mostQuestions = 100;

// The names of banned people, by unique id. They have to be requested, because a ban has no name.
function useNames(server: Server, rows: BanGroup[] | null): ReadonlyMap<string, string> {
  const [names, setNames] = useState<ReadonlyMap<string, string>>(new Map());
  const asked = useRef(new Set<string>());
  useEffect(() => {
    const learn = (people: KnownClient[]) =>
      setNames((now) => new Map([...now, ...people.map((each) => [each.uniqueId, each.nickname] as const)]));
    const find = async () => {
      const uids = (rows ?? []).flatMap(({ bans }) => bans.flatMap(({ uid }) => uid ?? []));
      let missing = [...new Set(uids)].filter((uid) => !asked.current.has(uid));
      for (const uid of missing) asked.current.add(uid);
      if (missing.length > few && may(server.id, 'b_virtualserver_client_dblist')) {
        const people = await request('connection:list-client-db', onServer(server));
        learn(people);
        const known = new Set(people.map(({ uniqueId }) => uniqueId));
        missing = missing.filter((uid) => !known.has(uid));
      }
      if (!may(server.id, 'b_virtualserver_client_dbsearch')) return;
      // Requests the missing names one by one. The names for the latest bans come first, because users mostly
      // look for those. The number of requests is limited, because servers disconnect clients that send
      // thousands.
      for (const pattern of missing.reverse().slice(0, mostQuestions))
        learn(await request('connection:find-client-db', { ...onServer(server), pattern, byUniqueId: true }));
    };
    quietly(find());
  }, [server, rows]);
  return names;
}

const first = ({ bans }: BanGroup) => bans[0]!;

function BanList({ server }: { server: Server }) {
  const may = useMay(server.id);
  const { rows, failure, reload } = useFreshList(server, async (of) =>
    groupBans(await request('connection:list-bans', of)),
  );
  const names = useNames(server, rows);
  const namesOf = ({ bans }: BanGroup) => bans.flatMap(({ uid = '' }) => names.get(uid) ?? []);
  const [open, setOpen] = useState<BanGroup | null>(null);
  const columns = useMemo<Column<BanGroup>[]>(
    () => [
      {
        title: t('client.name'),
        width: 'minmax(110px, 1.5fr)',
        text: (ban) => namesText(namesOf(ban)),
      },
      { title: t('ban.what'), width: 'minmax(160px, 2fr)', text: banText },
      { title: t('ban.reason'), width: 'minmax(110px, 2fr)', text: (ban) => first(ban).reason },
      {
        title: t('ban.until'),
        width: '120px',
        text: (ban) => (endOf(first(ban)) ? momentText(endOf(first(ban))) : t('duration.forever')),
        order: (ban) => endOf(first(ban)) || Infinity,
      },
      { title: t('ban.invoker'), width: 'minmax(70px, 1fr)', text: (ban) => first(ban).invokerName ?? '' },
      {
        title: t('ban.since'),
        width: '120px',
        text: (ban) => momentText(first(ban).created ?? 0),
        order: (ban) => first(ban).created ?? 0,
        isExtra: true,
      },
    ],
    [names],
  );

  const add = () =>
    askBanRule(server, {
      title: t('ban.addTitle'),
      action: t('ban.confirm'),
      bans: [{}],
      save: async ([ban = {}]) => {
        await addBan(server, ban);
        await reload();
      },
    });
  const edit = ([banning]: BanGroup[]) =>
    banning &&
    askBanRule(server, {
      title: t('ban.editTitle'),
      action: t('common.save'),
      bans: banning.bans,
      save: async (bans) => {
        const before = first(banning);
        const isAsLong = bans[0]?.durationSeconds === before.durationSeconds;
        const term = isAsLong && { durationSeconds: timeLeft(before) };
        let done = 0;
        try {
          for (const ban of bans) {
            const { banId } = banning.bans[done]!;
            await request('connection:edit-ban', { ...onServer(server), ...ban, ...term, banId });
            done++;
          }
        } catch (error) {
          if (done === 0) throw error;
          // Some of the bans were saved before the error, and the server has given them new ids. The dialog
          // only knows the old ids, so a second attempt in this dialog would fail. So the dialog closes, and
          // a notice shows the error.
          showFailure(errorText(error));
        } finally {
          await reload();
        }
      },
    });
  const lineOf = (banning: BanGroup) => [...namesOf(banning), banText(banning)].join(': ');
  const linesOf = (others: BanGroup[]) => [
    ...others.slice(0, few).map(lineOf),
    ...(others.length > few ? [t('common.moreNames', { count: others.length - few })] : []),
  ];
  const undo = async (those: BanGroup[]) => {
    const bans = those.flatMap((banning) => banning.bans);
    const others = stillBanned(rows ?? [], those, await peopleBehind(server, those));
    askRemoval({
      items: bans,
      nameOf: (ban) => banText({ bans: [ban] }),
      title: t(those.length === 1 ? 'ban.undoTitle' : 'ban.undoManyTitle', { count: those.length }),
      text: others.length > 0 ? [t('ban.othersHold'), ...linesOf(others)].join('\n') : undefined,
      facts: [[t('client.name'), namesText(those.flatMap(namesOf))], ...banFacts({ bans })],
      confirm: t('ban.undo'),
      remove: ({ banId }) => request('connection:delete-ban', { ...onServer(server), banId }),
      after() {
        setOpen(null);
        void reload();
      },
    });
  };

  const change: TableAction<BanGroup> = {
    label: t('common.edit'),
    Icon: Pencil,
    takes: 'one',
    needs: ['b_client_ban_create'],
    asks: true,
    run: edit,
  };
  const actions: TableAction<BanGroup>[] = [
    { label: t('ban.add'), Icon: BanIcon, takes: 'nothing', needs: ['b_client_ban_create'], run: add },
    ...(may(...mayUndo) ? [change] : []), // editing needs the right to delete bans: it replaces the old ban
    {
      label: t('ban.triggers'),
      Icon: History,
      takes: 'one',
      isMain: true,
      run: ([banning]) => setOpen(banning ?? null),
    },
    {
      label: t('ban.undo'),
      Icon: Undo2,
      takes: 'some',
      isDanger: true,
      needs: mayUndo,
      run: (those) => run(undo(those)),
    },
  ];
  return (
    <>
      {open && (
        <OneBanning
          server={server}
          banning={open}
          back={() => setOpen(null)}
          undo={() => run(undo([open]))}
        />
      )}
      <div className="admin-view" hidden={open !== null}>
        <DataTable
          label={t('window.banList')}
          rows={rows}
          failure={failure}
          reload={() => void reload()}
          idOf={({ id }) => id}
          columns={columns}
          actions={actions}
          empty={t('ban.none')}
          may={may}
        />
      </div>
    </>
  );
}

interface OneBanningProps {
  server: Server;
  banning: BanGroup;
  back: () => void;
  undo: () => void;
}

const pageSize = 100;

// The details of one ban: who is banned, and who has tried to connect since.
function OneBanning({ server, banning, back, undo }: OneBanningProps) {
  const [pages, setPages] = useState(1);
  const [hasMore, setMore] = useState(false);
  const { rows, failure, reload } = useList(
    server,
    async (of) => {
      const all = new Map<string, BanTrigger>();
      let hasMore = false;
      for (const { banId } of banning.bans) {
        for (let page = 0; page < pages; page++) {
          const found = await request('connection:list-ban-triggers', {
            ...of,
            banId,
            offset: page * pageSize,
            limit: pageSize,
          });
          // One attempt to connect may match two bans of the same person, for example by identity and by
          // address. It is listed once.
          for (const trigger of found) all.set(JSON.stringify(trigger), trigger);
          hasMore ||= page === pages - 1 && found.length === pageSize;
          if (found.length < pageSize) break;
        }
      }
      setMore(hasMore);
      return [...all.values()].sort((a, b) => b.timestamp - a.timestamp);
    },
    pages,
  );
  const [name, setName] = useState('');
  const uid = banning.bans.find((ban) => ban.uid)?.uid;
  useEffect(() => {
    if (!uid) return;
    quietly(
      request('connection:find-client-db', { ...onServer(server), pattern: uid, byUniqueId: true }).then(
        (people) => setName(people.find(({ uniqueId }) => uniqueId === uid)?.nickname ?? ''),
      ),
    );
  }, [uid]);
  const columns = useMemo<Column<BanTrigger>[]>(
    () => [
      {
        title: t('ban.when'),
        width: '120px',
        text: (row) => momentText(row.timestamp),
        order: (row) => row.timestamp,
      },
      { title: t('client.name'), width: '1fr', text: (row) => row.nickname },
      { title: t('ban.ip'), width: '1fr', text: (row) => row.ip },
      { title: t('ban.uid'), width: '1fr', text: (row) => row.uniqueId, isId: true },
      { title: t('ban.hwid'), width: '1fr', text: (row) => row.hardwareId, isId: true },
    ],
    [],
  );
  useEscape(back);
  const { reason, durationSeconds, invokerName = '', created = 0 } = first(banning);
  return (
    <div className="admin-view">
      <div className="button-row start">
        <button className="kq-btn" onClick={back} autoFocus>
          <ArrowLeft size={15} aria-hidden />
          {t('window.banList')}
        </button>
        <button className="kq-btn" onClick={undo}>
          <Undo2 size={15} aria-hidden />
          {t('menu.asks', { label: t('ban.undo') })}
        </button>
      </div>
      <FactGrid
        facts={[
          [t('client.name'), name],
          ...banFacts(banning),
          [t('ban.reason'), reason],
          [t('duration.label'), durationText(durationSeconds)],
          [t('ban.invoker'), [invokerName, momentText(created)].filter(Boolean).join(', ')],
        ]}
      />
      <DataTable
        label={t('ban.triggers')}
        rows={rows}
        failure={failure}
        reload={() => void reload()}
        idOf={(row) => JSON.stringify(row)}
        columns={columns}
        more={hasMore ? { label: t('admin.older'), run: () => setPages(pages + 1) } : undefined}
        empty={t('ban.noTriggers')}
      />
    </div>
  );
}
