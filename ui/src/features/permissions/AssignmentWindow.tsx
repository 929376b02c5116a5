import './permissions.css';
import { useEffect, useMemo, useReducer, useRef, useState } from 'react';
import type { ClientNode } from '../../backend/tree';
import { folded, searchFor } from '../../components/search';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { NoServer, useServer, useServerName } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { setMembers, type Share, shareOf } from './assign';
import type { Group } from '../../backend/permissions';
import { GroupIcon } from './GroupIcon';
import { withUniqueNames, useGroups } from './groups';
import { SearchField } from './PickList';

export default function AssignmentWindow({ params }: WindowProps) {
  const server = useServer(params);
  const name = useServerName(server);
  return server && name !== undefined ? (
    <Assignment server={server} clientIds={(params.get('clientId') ?? '').split(',')} />
  ) : (
    <WindowFrame title={t('serverGroups.title')} onlyClose>
      <NoServer wasThere={server !== null} />
    </WindowFrame>
  );
}

// The people for whom the window was opened. The window gets their client numbers, which change with each
// login. So this hook looks up their unique ids once and uses only these.
function usePeopleBehind(server: Server, clientIds: string[]) {
  const { tree } = server;
  const [, wake] = useReducer((n: number) => n + 1, 0);
  const shape = useStore(tree.shape);
  const [uids, setUids] = useState<string[]>([]);
  useEffect(() => {
    if (uids.length > 0) return;
    setUids(clientIds.flatMap((id) => tree.client(`u-${id}`)?.meta.uid ?? []));
  }, [shape]);
  // People who disconnect or are no longer visible stay in the list: the server can change their groups by
  // their unique id.
  const known = useRef(new Map<string, ClientNode>());
  const people = uids.flatMap((uid) => {
    const client = tree.clientByUid(uid) ?? known.current.get(uid);
    if (client) known.current.set(uid, client);
    return client ?? [];
  });
  const ids = people.map(({ id }) => id).join();
  useEffect(() => {
    const leave = people.map(({ id }) => tree.watch(id, wake));
    return () => leave.forEach((each) => each());
  }, [tree, ids]);
  return people;
}

function Assignment({ server, clientIds }: { server: Server; clientIds: string[] }) {
  const groups = useGroups(server.id, 'server');
  const people = usePeopleBehind(server, clientIds);
  const [search, setSearch] = useState('');
  // The user's changes that the server has not confirmed yet. They are shown at once.
  const [wanted, setWanted] = useState<ReadonlyMap<number, Share>>(new Map());
  const last = useRef(Promise.resolve()); // the latest change; the next one waits for it
  const declined = useRef(0); // id of the group whose confirmation dialog the user has just cancelled
  const drop = (id: number) => setWanted((now) => new Map([...now].filter(([each]) => each !== id)));
  const [person] = people;
  const title =
    people.length > 1
      ? t('serverGroups.ofMany', { count: people.length })
      : person
        ? t('serverGroups.of', { name: person.meta.nickname })
        : t('serverGroups.title');

  const set = async (group: Group, isMember: boolean) => {
    const before = wanted.get(group.id);
    setWanted((now) => new Map(now).set(group.id, isMember ? 'all' : 'none'));
    declined.current = 0;
    const change = last.current.then(async () => {
      // If the user double-clicks a group, this function runs twice. If they have cancelled the dialog of the
      // first click, the second click must not open the dialog again.
      if (declined.current === group.id) return;
      if (await setMembers(server, people, group, isMember, before)) return;
      declined.current = group.id;
      if (before) setWanted((now) => new Map(now).set(group.id, before));
      else drop(group.id);
    });
    last.current = change.catch(() => {});
    try {
      await change;
    } catch (error) {
      drop(group.id);
      throw error;
    }
  };
  const found = useMemo(() => {
    const isFound = searchFor(search);
    return withUniqueNames(groups ?? []).filter(({ type, name }) => type === 1 && isFound(folded(name)));
  }, [groups, search]);
  useEffect(() => {
    for (const [id, share] of wanted) {
      const group = groups?.find((each) => each.id === id);
      if (group && shareOf(people, group) === share) drop(id);
    }
  });
  return (
    <WindowFrame title={title} onlyClose className="assignment-window">
      <SearchField label={t('serverGroups.find')} value={search} onChange={setSearch} autoFocus />
      {people.length === 0 && <p className="hint">{t('serverGroups.gone')}</p>}
      {people.length > 0 && (
        <ul className="assignment" aria-label={t('serverGroups.title')}>
          {found.map((group) => {
            const share = wanted.get(group.id) ?? shareOf(people, group);
            return (
              <li key={group.id}>
                <label className="check">
                  <input
                    type="checkbox"
                    checked={share === 'all'}
                    ref={(box) => void (box && (box.indeterminate = share === 'some'))}
                    onChange={({ target }) => run(set(group, target.checked))}
                  />
                  <GroupIcon connectionId={server.id} iconId={group.iconId} />
                  <span dir="auto">{group.name}</span>
                </label>
              </li>
            );
          })}
        </ul>
      )}
      {groups && found.length === 0 && <p className="hint">{t('permissions.nothing')}</p>}
    </WindowFrame>
  );
}
