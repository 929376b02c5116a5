import { quietly, request } from '../../backend/backend';
import type { PermissionSource, Subject } from '../../backend/permissions';
import { catalogOf, type PowerOf, powerOf } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import { askAnyway } from './askAnyway';
import { channelNumber } from './channelPicks';
import { sourceKinds } from './effective';
import { givesTakeoverPower, guestRisk } from './guestPower';
import { databaseIdOf, personOf } from './peopleSearch';
import { type Change, powerOfValue } from './values';

// Warns users before they remove their own right to change permissions, because they could not undo that.

const modifyPower = 'i_permission_modify_power';
const modifyGroupPower = 'i_group_modify_power';
const neededForGroup = 'i_group_needed_modify_power';
const ignoresPower = 'b_permission_modify_power_ignore';
const powers = [
  ...[modifyPower, modifyGroupPower, ignoresPower],
  // Without these permissions, the user could no longer see the permissions that they have changed.
  ...['servergroup', 'channelgroup', 'channel', 'client', 'channelclient'].map(
    (whose) => `b_virtualserver_${whose}_permission_list`,
  ),
];

export function losesOwnPower(
  { holder: { subject }, permission, before, after }: Change,
  isOwn: boolean, // whether the permissions of this group, channel or person apply to the user
  powerOf: PowerOf,
): boolean {
  if (after.granted !== before.granted && (after.granted ?? 0) > powerOf(modifyPower)) return true;
  const isGroup = 'groupId' in subject;
  if (isGroup && permission === neededForGroup && after.value !== before.value)
    return powerOfValue(after) > powerOf(modifyGroupPower);
  const now = powerOf(permission);
  if (!isOwn || !powers.includes(permission) || now <= 0) return false;
  const gives = powerOfValue(before) >= now;
  const isLess = powerOfValue(after) < now;
  // The highest value of all the user's server groups counts. So if one server group gets a lower value, the
  // user keeps their power if another group still gives them the higher value. There are two exceptions: a
  // negated value overrides all values that are not negated, and a value outside of server groups always has
  // an effect.
  const overrules = after.value !== undefined && (after.negated || subject.kind !== 'server-group');
  return isLess && (gives || overrules);
}

const isFrom = ({ type, id1, id2 }: PermissionSource, subject: Subject): boolean =>
  sourceKinds[type] === subject.kind &&
  (!('groupId' in subject) || subject.groupId === (subject.kind === 'server-group' ? id1 : id2));

// A grant is the right to change a permission. Users get it from a group, for example. Returns true if the
// change removes the user's only grant for the permission.
export const isLastGrant = (
  { holder: { subject }, before, after }: Change,
  permissionId: number | undefined,
  sources: PermissionSource[],
): boolean =>
  before.granted !== undefined &&
  after.granted === undefined &&
  !sources.some((each) => each.granted && each.permissionId === permissionId && !isFrom(each, subject));

async function isOwnHolder(server: Server, subject: Subject): Promise<boolean> {
  const self = server.tree.self.get();
  if (!self) return false;
  if (subject.kind === 'server-group') return self.meta.serverGroups.includes(String(subject.groupId));
  // The permissions of channels and channel groups always count as the user's own, because the user may enter
  // any channel next.
  if (!('clientDatabaseId' in subject)) return true;
  return (await databaseIdOf(server, personOf(self))) === subject.clientDatabaseId;
}

async function ownSources(server: Server): Promise<PermissionSource[]> {
  const self = server.tree.self.get();
  if (!self) return [];
  return request('connection:get-permission-overview', {
    ...onServer(server),
    clientDatabaseId: await databaseIdOf(server, personOf(self)),
    channelId: channelNumber(self.parentId),
  });
}

async function losesLastGrant(server: Server, changes: Change[]): Promise<boolean> {
  if (changes.length === 0) return false;
  const sources = ownSources(server);
  quietly(sources);
  // If the request fails, it is unknown whether the user would keep the right to change the permission,
  // because another group may also give it to them. So the user has to confirm the change.
  const known = await sources.catch(() => []);
  const ids = new Map(catalogOf(server.id)?.permissions.map(({ name, id }) => [name, id]));
  return changes.some((change) => isLastGrant(change, ids.get(change.permission), known));
}

// Asks for confirmation if the changes would take power over permissions from the user, or give it to all
// visitors. Returns true at once if neither is the case.
export function confirmChange(server: Server, changes: Change[]): true | Promise<boolean> {
  const power: PowerOf = (name) => powerOf(server.id, name);
  const isLoss = (isOwn: boolean) => changes.some((change) => losesOwnPower(change, isOwn, power));
  // A power of `Infinity` means that the user's permissions are not loaded yet.
  const needsGrant = !(power(ignoresPower) > 0 && power(ignoresPower) < Infinity);
  const less = needsGrant ? changes.filter((change) => isLastGrant(change, undefined, [])) : [];
  const [first] = changes;
  const gifts = changes.filter(givesTakeoverPower);
  if (!first || (less.length === 0 && gifts.length === 0 && !isLoss(true))) return true;
  const ask = async (): Promise<boolean> => {
    const isOwn = await isOwnHolder(server, first.holder.subject);
    if (isLoss(isOwn) || (isOwn && (await losesLastGrant(server, less)))) {
      if (!(await askAnyway(t('permissions.ownLossTitle'), t('permissions.ownLossText')))) return false;
    }
    const risk = gifts.length > 0 && (await guestRisk(server, first.holder, gifts));
    return !risk || askAnyway(t('serverEdit.riskTitle'), risk);
  };
  return ask();
}
