import { useEffect, useMemo, useState } from 'react';
import { errorText, request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { folded, searchFor } from '../../components/search';
import { onServer, type Server } from '../../stores/servers';
import { compareNames } from '../../texts';
import { useStore } from '../../stores/store';

// Somebody whom the server knows, online or not. Their id in the server's database always stays the same.
export interface Person {
  key: string;
  name: string;
  uniqueId: string;
  clientId: number | null; // null = offline
  clientDatabaseId: number | null; // null = not requested yet
  channelId: string | null; // null = offline
}

const most = 100;
const mostRemembered = 50; // the server returns at most this many people for one search in its database
const pause = 300; // milliseconds after the last typed letter until the search starts

export const personOf = ({ id, parentId, meta }: ClientNode): Person => ({
  key: meta.uid ?? id,
  name: meta.nickname,
  uniqueId: meta.uid ?? '',
  clientId: meta.clid,
  clientDatabaseId: null,
  channelId: parentId,
});

const onlinePeople = (server: Server): Person[] =>
  server.tree
    .clients()
    .map(personOf)
    .sort((a, b) => compareNames(a.name, b.name));

// Searches for people by name. People who are online are found at once. The server's database is searched 300
// ms after the last key.
export function usePeople(server: Server, search: string) {
  const shape = useStore(server.tree.shape);
  const online = useMemo(() => onlinePeople(server), [server, shape]);
  const [others, setOthers] = useState<{ search: string; list: Person[]; failure: string }>();
  const wanted = search.trim();

  useEffect(() => {
    if (wanted.length < 2) return;
    let isWanted = true;
    const find = async () =>
      request('connection:find-client-db', { ...onServer(server), pattern: `%${wanted}%` });
    const timer = setTimeout(() => {
      find()
        .then((found) =>
          (found ?? []).map(({ uniqueId, nickname, clientDatabaseId }) => ({
            key: uniqueId || String(clientDatabaseId),
            name: nickname,
            uniqueId,
            clientId: null,
            clientDatabaseId,
            channelId: null,
          })),
        )
        .then(
          (list) => isWanted && setOthers({ search: wanted, list, failure: '' }),
          (error: unknown) => isWanted && setOthers({ search: wanted, list: [], failure: errorText(error) }),
        );
    }, pause);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [server, wanted]);

  const isFound = searchFor(wanted);
  const there = online.filter(({ name, uniqueId }) => isFound(folded(name)) || uniqueId === wanted);
  const keys = new Set(online.map(({ key }) => key));
  const remembered = others?.search === wanted ? others.list.filter(({ key }) => !keys.has(key)) : [];
  return {
    // Whether the search has ended. Until then, people from the server's database may be missing.
    isComplete: wanted.length < 2 || others?.search === wanted,
    people: [...there, ...remembered].slice(0, most),
    isMore:
      there.length + remembered.length > most ||
      (others?.search === wanted && others.list.length >= mostRemembered),
    failure: others?.search === wanted ? others.failure : '',
  };
}

export async function databaseIdOf(server: Server, person: Person): Promise<number> {
  if (person.clientDatabaseId) return person.clientDatabaseId;
  const { clientDatabaseId } = await request('permissions:resolve-client-database-id', {
    ...onServer(server),
    // Identifies the person by their unique id, if it is known. The server may have given their client number
    // to somebody else since.
    ...(person.uniqueId ? { uniqueId: person.uniqueId } : { clientId: person.clientId ?? undefined }),
  });
  return clientDatabaseId;
}
