import { onEvent, request } from '../../backend/backend';
import { compareNames, t } from '../../texts';
import { refreshAfterChanges } from '../../stores/refreshAfterChanges';
import { onLogin, onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import type { Group, GroupTarget } from '../../backend/permissions';

// The groups of each connection, as far as the user may see them.
interface Known {
  groups: Store<Group[] | null>;
  readAgain: () => void;
}
const known = new Map<string, Known>();

const keyOf = (connectionId: string, target: GroupTarget) => `${target} ${connectionId}`;

// Sorts by the group's sort number. Groups with the same number are sorted by name.
const inOrder = (a: Group, b: Group): number => a.sortId - b.sortId || compareNames(a.name, b.name);

// Returns the id of the default group. Everybody who is in no other group belongs to it automatically.
// undefined = the user has no right to see this setting.
export async function standardGroup(server: Server, target: GroupTarget): Promise<number | undefined> {
  const form = await request('connection:get-editable-server-properties', onServer(server)).catch(() => null);
  return form?.[`virtualserver_default_${target}_group`];
}

export const isStandardGroup = async (
  server: Server,
  target: GroupTarget,
  groupId: number,
): Promise<boolean> => (await standardGroup(server, target)) === groupId;

export async function readGroups(connectionId: string, target: GroupTarget, live = false): Promise<Group[]> {
  const answer = await request('permissions:list-groups', { connectionId, target, live });
  const groups = (answer ?? []).sort(inOrder);
  const store = known.get(keyOf(connectionId, target))?.groups;
  if (JSON.stringify(store?.get()) !== JSON.stringify(groups)) store?.set(groups);
  return groups;
}

function listen(): void {
  const both = (connectionId: string) =>
    (['server', 'channel'] as const).map((target) => known.get(keyOf(connectionId, target)));
  onEvent('permissions:on-groups-changed', ({ connectionId, target }) =>
    known.get(keyOf(connectionId, target))?.readAgain(),
  );
  // Clears the list of groups before each connection, because another server has other groups with the same
  // ids.
  onEvent('connection:on-state-changed', ({ connectionId, state }) => {
    if (state === 'connecting') both(connectionId).forEach((its) => its?.groups.set(null));
  });
  // Reloads the groups after each login, because the user may now be allowed to see other groups than before.
  onLogin((connectionId) => both(connectionId).forEach((its) => its?.readAgain()));
}

export function groupsOf(connectionId: string, target: GroupTarget): Store<Group[] | null> {
  if (known.size === 0) listen();
  const key = keyOf(connectionId, target);
  let its = known.get(key);
  if (!its) {
    const readAgain = refreshAfterChanges(() => readGroups(connectionId, target));
    known.set(key, (its = { groups: new Store<Group[] | null>(null), readAgain }));
    readAgain();
  }
  return its.groups;
}

export const useGroups = (connectionId: string, target: GroupTarget): Group[] | null =>
  useStore(groupsOf(connectionId, target));

// The group that the editor selects first. This is the group for which the editor was opened. If there is
// none, it is the first regular group, and not a template.
export function firstGroup(groups: Group[] | null, tab: string, params: URLSearchParams): Group | undefined {
  const wanted = params.get('tab') === tab ? Number(params.get('groupId')) : 0;
  if (wanted) return groups?.find(({ id }) => id === wanted);
  return groups?.find(({ type }) => type === 1) ?? groups?.[0];
}

export const targetOf = (params: URLSearchParams): GroupTarget =>
  params.get('target') === 'channel' ? 'channel' : 'server';

// Reduces a name to what people see: without invisible characters, in lower case. Two names with the same
// result are easily confused.
export const normalizedName = (name: string): string =>
  name
    .normalize('NFKC')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .trim()
    .toLocaleLowerCase();

// Finds names that look the same. Returns the results of `normalizedName` that occur more than once.
export function ambiguousNames(names: string[]): ReadonlySet<string> {
  const looks = names.map(normalizedName);
  const places = new Map(looks.map((look, i) => [look, i]));
  return new Set(looks.filter((look, i) => places.get(look) !== i));
}

// If several groups have names that look the same, adds their ids to the names. Otherwise users might give
// permissions to the wrong group.
export function withUniqueNames(groups: Group[]): Group[] {
  const keyOf = ({ type, name }: Group) => `${type} ${normalizedName(name)}`;
  const counts = new Map<string, number>();
  for (const group of groups) counts.set(keyOf(group), (counts.get(keyOf(group)) ?? 0) + 1);
  return groups.map((group) =>
    counts.get(keyOf(group)) === 1
      ? group
      : { ...group, name: `${group.name} (${t('admin.number', { id: group.id })})` },
  );
}

// Whether a group with this name already exists. Servers would accept the name again, but users could not
// tell the groups apart.
export const isTaken = (groups: Group[] | null | undefined, name: string): boolean =>
  groups?.some((group) => group.name.trim() === name.trim()) ?? false;
