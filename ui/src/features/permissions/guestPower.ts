import { errorKind, request } from '../../backend/backend';
import type { Group, GroupTarget } from '../../backend/permissions';
import { needed } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { namesText, t } from '../../texts';
import { askAnyway } from './askAnyway';
import { type Change, worth } from './values';

// A user who may change permissions can give themselves all others. A user who may add members to groups can
// join a group that has them. So the program warns before everybody who visits the server gets such power.

const changesPermissions = (permission: string): boolean => needed.changePermissions.includes(permission);
const takesOver = (permission: string): boolean =>
  changesPermissions(permission) || permission === 'i_group_member_add_power';

export const givesPower = ({ permission, before, after }: Change): boolean =>
  takesOver(permission) && worth(after) > worth(before);

// The warning about a group whose members could take over the server with these permissions. Undefined if
// they could not.
export function riskOfGroup(name: string, permissions: string[]): string | undefined {
  if (permissions.some(changesPermissions)) return t('serverEdit.riskOfGroup', { name });
  return permissions.some(takesOver) ? t('permissions.riskOfMembers') : undefined;
}

// The names of the permissions that a group has, as far as the user may see them.
export async function permissionsOf(server: Server, target: GroupTarget, groupId: number): Promise<string[]> {
  const of = { ...onServer(server), kind: `${target}-group`, groupId } as const;
  const values = await request('permissions:list-values', of).catch((error: unknown) => {
    // A user who may not see the group's permissions gets no question about them.
    if (errorKind(error) === 'not-allowed') return [];
    throw error;
  });
  return values.filter(({ value }) => value !== 0).map(({ name }) => name);
}

// Asks once, for all people together, before they join a group that may change permissions. False = the user
// cancelled.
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

// The warning before a group, channel or person gets the power to change permissions or group members.
// Undefined unless everybody who visits the server would have it then.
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
      // A user who may not see which group is the default gets no question about it.
      if (errorKind(error) === 'not-allowed') return null;
      throw error;
    },
  );
  const target = subject.kind === 'server-group' ? 'server' : 'channel';
  const isGuests = form?.[`virtualserver_default_${target}_group`] === subject.groupId;
  return isGuests ? riskOfGroup(name, permissions) : undefined;
}
