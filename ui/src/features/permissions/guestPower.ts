import { errorKind, request } from '../../backend/backend';
import type { Group, GroupTarget } from '../../backend/permissions';
import { needed } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { namesText, t } from '../../texts';
import { askAnyway } from './askAnyway';
import { type Change, worth } from './values';

// Who may change permissions can give himself all others, and who may add members to groups a group that has them.
// Nobody wants that for everybody who comes.

const changesPermissions = (permission: string): boolean => needed.changePermissions.includes(permission);
const takesOver = (permission: string): boolean =>
  changesPermissions(permission) || permission === 'i_group_member_add_power';

export const givesPower = ({ permission, before, after }: Change): boolean =>
  takesOver(permission) && worth(after) > worth(before);

// What a group with these permissions lets its members do, in words; nothing unless they could take over the server.
export function riskOfGroup(name: string, permissions: string[]): string | undefined {
  if (permissions.some(changesPermissions)) return t('serverEdit.riskOfGroup', { name });
  return permissions.some(takesOver) ? t('permissions.riskOfMembers') : undefined;
}

// What a group lets its members do, as far as the user may know it.
export async function permissionsOf(server: Server, target: GroupTarget, groupId: number): Promise<string[]> {
  const of = { ...onServer(server), kind: `${target}-group`, groupId } as const;
  const values = await request('permissions:list-values', of).catch((error: unknown) => {
    if (errorKind(error) === 'not-allowed') return []; // whoever may not see what it can do is not asked about it
    throw error;
  });
  return values.filter(({ value }) => value !== 0).map(({ name }) => name);
}

// Asks once before all of them join a group that has such power. False: the user would rather not.
export async function mayJoin(
  server: Server,
  people: string[],
  { id, name }: Pick<Group, 'id' | 'name'>,
): Promise<boolean> {
  if (people.length === 0 || !(await permissionsOf(server, 'server', id)).some(changesPermissions))
    return true;
  return askAnyway(
    t('serverGroups.powerTitle', { name }),
    t('serverGroups.powerText', { name, people: namesText(people) }),
    t('permissions.add'),
  );
}

// What is to be said before this holder gets such power: nothing unless strangers have it then.
export async function guestRisk(
  server: Server,
  { subject, name }: Change['holder'],
  gifts: Change[],
): Promise<string | undefined> {
  const permissions = gifts.map(({ permission }) => permission);
  if (subject.kind === 'channel')
    return permissions.some(changesPermissions)
      ? t('permissions.riskOfChannel', { name })
      : t('permissions.riskOfMembers');
  if (!('groupId' in subject)) return undefined;
  const form = await request('connection:get-editable-server-properties', onServer(server)).catch(
    (error: unknown) => {
      if (errorKind(error) === 'not-allowed') return null; // who may not see whose group it is is not asked
      throw error;
    },
  );
  const target = subject.kind === 'server-group' ? 'server' : 'channel';
  const isGuests = form?.[`virtualserver_default_${target}_group`] === subject.groupId;
  return isGuests ? riskOfGroup(name, permissions) : undefined;
}
