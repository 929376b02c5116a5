import { request } from '../../backend/backend';
import { onServer, type Server } from '../../stores/servers';
import type { Group, GroupTarget } from '../permissions/channels';

export type Groups = Record<GroupTarget, Group[]>;
export const noGroups: Groups = { server: [], channel: [] };

// Only the groups that people can be in; servers also keep templates and groups for query logins.
export async function readGroups(server: Server): Promise<Groups> {
  const read = async (target: GroupTarget) =>
    (await request('permissions:list-groups', { ...onServer(server), target })).filter(
      ({ type }) => type === 1,
    );
  return { server: await read('server'), channel: await read('channel') };
}

export async function readPermissionNames(server: Server): Promise<ReadonlyMap<number, string>> {
  const { permissions } = await request('permissions:get-catalog', onServer(server));
  return new Map(permissions.map(({ id, name }) => [id, name]));
}

export async function databaseIdOf(server: Server, uniqueId: string): Promise<number> {
  const of = { ...onServer(server), uniqueId };
  return (await request('permissions:resolve-client-database-id', of)).clientDatabaseId;
}
