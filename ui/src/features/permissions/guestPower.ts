import { errorKind, request } from '../../backend/backend';
import type { Group, GroupTarget } from '../../backend/permissions';
import { permissionsFor } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { namesText, t } from '../../texts';
import { askAnyway } from './askAnyway';
import { type Change, powerOfValue } from './values';

// Warns before all visitors of a server get power over permissions. With the right to change permissions,
// visitors could give themselves every other permission. With the right to add group members, they could join
// the administrators.

const changesPermissions = (permission: string): boolean =>
  permissionsFor.changePermissions.includes(permission);
const allowsTakeover = (permission: string): boolean =>
  changesPermissions(permission) || permission === 'i_group_member_add_power';

export const givesTakeoverPower = ({ permission, before, after }: Change): boolean =>
  allowsTakeover(permission) && powerOfValue(after) > powerOfValue(before);

// Returns a warning if these permissions would let the members of a group take over the server.
export function riskOfGroup(name: string, permissions: string[]): string | undefined {
  if (permissions.some(changesPermissions)) return t('serverEdit.riskOfGroup', { name });
  return permissions.some(allowsTakeover) ? t('permissions.riskOfMembers') : undefined;
}

// The names of the permissions that a group has, as far as the user may see them.
export async function permissionsOf(server: Server, target: GroupTarget, groupId: number): Promise<string[]> {
  const of = { ...onServer(server), kind: `${target}-group`, groupId } as const;
  const values = await request('permissions:list-values', of).catch((error: unknown) => {
    // If the user has no right to see the group's permissions, the list is empty. The program then cannot
    // warn the user about these permissions.
    if (errorKind(error) === 'not-allowed') return [];
    throw error;
  });
  return values.filter(({ value }) => value !== 0).map(({ name }) => name);
}

// Asks for confirmation before people are added to a group whose members may change permissions: once, and
// not for each person. Returns false if the user cancels.
export async function confirmJoin(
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

// Returns a warning if a change would give all visitors of the server the power to change permissions or
// group members. undefined = there is no such risk.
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
      // If the user has no right to see which group is the server's default group, there is no warning.
      if (errorKind(error) === 'not-allowed') return null;
      throw error;
    },
  );
  const target = subject.kind === 'server-group' ? 'server' : 'channel';
  const isGuests = form?.[`virtualserver_default_${target}_group`] === subject.groupId;
  return isGuests ? riskOfGroup(name, permissions) : undefined;
}
