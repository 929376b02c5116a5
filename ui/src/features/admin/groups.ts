import { useMemo } from 'react';
import { request } from '../../backend/backend';
import { onServer, type Server } from '../../stores/servers';
import type { Group, GroupTarget } from '../../backend/permissions';
import { useGroups } from '../permissions/groups';

export type Groups = Record<GroupTarget, Group[]>;

export function useAllGroups({ id }: Server): Groups {
  const server = useGroups(id, 'server');
  const channel = useGroups(id, 'channel');
  return useMemo(() => ({ server: server ?? [], channel: channel ?? [] }), [server, channel]);
}

export async function databaseIdOf(server: Server, uniqueId: string): Promise<number> {
  const of = { ...onServer(server), uniqueId };
  return (await request('permissions:resolve-client-database-id', of)).clientDatabaseId;
}
