import de from '../../locales/de.json';
import type { CatalogGroup, Group, GroupTarget, PermissionValue, Subject } from '../src/backend/permissions';
import type { Answers, PlayedBackend } from './played';
import type { PermissionSource } from '../src/backend/permissions';

// Groups and permissions of a mock server: 500 permissions, and as many groups as the page's address asks
// for.

const places: [RegExp, string, string][] = [
  [/^b_serverinstance/, 'Global', 'Administration'],
  [/_virtualserver_modify/, 'Virtual Server', 'Administration'],
  [/_virtualserver/, 'Virtual Server', 'Information'],
  [/_channel_create/, 'Channel', 'Create'],
  [/_channel_(modify|permission|needed_modify)/, 'Channel', 'Modify'],
  [/_channel.*delete/, 'Channel', 'Delete'],
  [/_channel_/, 'Channel', 'Access'],
  [/_(group|icon|permission)_/, 'Group', 'Modify'],
  [/_client.*(kick|ban|move|complain)/, 'Client', 'Admin'],
  [/_client_/, 'Client', 'Basics'],
  [/_ft_/, 'File Transfer', ''],
];

function makeCatalog() {
  const names = Object.keys(de)
    .filter((key) => key.startsWith('permission.'))
    .map((key) => key.slice('permission.'.length));
  const permissions = names.map((name, i) => ({ id: i + 1, name, description: `Permission ${name}` }));
  for (let id = names.length + 1; id <= 500; id++) {
    permissions.push({ id, name: `i_module_${id}_power`, description: `Made-up power of module ${id}` });
  }
  const groups: CatalogGroup[] = [];
  const group = (list: CatalogGroup[], name: string): CatalogGroup => {
    const known = list.find((each) => each.name === name);
    if (known) return known;
    const made = { id: `g-${name}-${list.length}`, name, permissions: [], children: [] };
    list.push(made);
    return made;
  };
  for (const permission of permissions) {
    const [, root, child] = places.find(([pattern]) => pattern.test(permission.name)) ?? [
      null,
      'Modules',
      '',
    ];
    const above = group(groups, root);
    (child ? group(above.children, child) : above).permissions.push(permission);
  }
  return { permissions, groups };
}

const keyOf = ({ kind, ...ids }: Subject) => `${kind} ${Object.values(ids).join(' ')}`;

export function playPermissions(groupCount: number, emit: PlayedBackend['emit']): Answers {
  const catalog = makeCatalog();
  const named = (names: string[], icons: number[] = []): Group[] =>
    names.map((name, i) => ({
      id: i + 6,
      name,
      type: name === 'Vorlage' ? 0 : 1,
      iconId: icons[i] ?? 0,
      sortId: i,
      savedb: true,
      nameMode: 0,
    }));
  const more = Array.from({ length: Math.max(0, groupCount - 5) }, (_, i) => `Gruppe ${i + 1}`);
  const groups: Record<GroupTarget, Group[]> = {
    server: named(
      ['Server Admin', 'Gast', 'Turnierleitung', 'Donnerstagsrunde', 'Vorlage', ...more].slice(0, groupCount),
      [300, 0, 500],
    ),
    channel: named(['Channel Admin', 'Operator', 'Voice', 'Gast'].slice(0, groupCount), [100, 200, 600]),
  };
  const held = new Map<string, Map<string, PermissionValue>>();
  // Every group has a different value, so that a screenshot shows if the wrong group is displayed.
  function valuesOf(subject: Subject): Map<string, PermissionValue> {
    const key = keyOf(subject);
    const known = held.get(key);
    if (known) return known;
    const id = 'groupId' in subject ? subject.groupId : 0;
    const share = {
      'server-group': id === 6 ? 1 : 7,
      'channel-group': 9,
      channel: 60,
      client: 0,
      'client-channel': 0,
    };
    const every = share[subject.kind];
    const made = new Map<string, PermissionValue>();
    for (const { id: permissionId, name } of catalog.permissions) {
      if (!every || permissionId % every !== 0) continue;
      const isSwitch = name.startsWith('b_');
      const value = isSwitch ? 1 : name.includes('_power') ? (id === 6 ? 75 : 10 + id) : id;
      made.set(name, {
        name,
        value,
        negated: permissionId % 50 === 0,
        skip: permissionId % 70 === 0,
        ...(every === 1 && { granted: 75 }),
      });
    }
    held.set(key, made);
    return made;
  }
  const overviewOf = (clientDatabaseId: number, channelId = 0): PermissionSource[] => {
    const sources: [Subject, number, number, number][] = [
      [
        { kind: 'server-group', groupId: clientDatabaseId === 2 ? 6 : 7 },
        0,
        clientDatabaseId === 2 ? 6 : 7,
        0,
      ],
      [{ kind: 'server-group', groupId: 8 }, 0, 8, 0],
      [{ kind: 'client', clientDatabaseId }, 1, clientDatabaseId, 0],
      [{ kind: 'channel', channelId }, 2, channelId, 0],
      [{ kind: 'channel-group', groupId: 6 }, 3, channelId, 6],
      [{ kind: 'client-channel', clientDatabaseId, channelId }, 4, channelId, clientDatabaseId],
    ];
    return sources.flatMap(([subject, type, id1, id2]) =>
      [...valuesOf(subject).values()].map(({ name, value, negated, skip }) => ({
        type,
        id1,
        id2,
        permissionId: catalog.permissions.find((each) => each.name === name)!.id,
        value,
        negated,
        skip,
        granted: false,
      })),
    );
  };

  const members = new Map([[6, new Set([2, 3])]]);
  const membersOf = (groupId: number) => {
    const known = members.get(groupId) ?? new Set<number>();
    members.set(groupId, known);
    return known;
  };
  const changed = (target: GroupTarget, groupId: number, reason: 'create' | 'rename' | 'delete' | 'copy') =>
    emit('permissions:on-groups-changed', { connectionId: 'c1', target, groupId, reason });
  function addGroup(target: GroupTarget, name: string, type = 1, like?: number): Group {
    const id = Math.max(5, ...groups[target].map((group) => group.id)) + 1;
    const made = { id, name, type, iconId: 0, sortId: 0, savedb: true, nameMode: 0 };
    const kind = `${target}-group` as const;
    groups[target] = [...groups[target], made];
    held.set(keyOf({ kind, groupId: id }), new Map(like ? valuesOf({ kind, groupId: like }) : []));
    changed(target, id, like ? 'copy' : 'create');
    return made;
  }

  return {
    'permissions:get-own': () => ({ known: false, values: {} }),
    'permissions:get-catalog': () => catalog,
    'permissions:list-groups': ({ target }) => groups[target],
    'permissions:list-values': (subject) => [...valuesOf(subjectOf(subject)).values()],
    'permissions:set-value': ({ subject, name, mode, value, negated = false, skip = false }) => {
      const values = valuesOf(subject);
      const before = values.get(name) ?? { name, value: 0, negated: false, skip: false };
      values.set(
        name,
        mode === 'grant'
          ? { ...before, granted: value }
          : { ...before, value, negated, skip, ...(value === 0 && { isSet: true }) },
      );
      return null;
    },
    'permissions:remove-value': ({ subject, name, mode }) => {
      const values = valuesOf(subject);
      const { granted, ...value } = values.get(name)!;
      if (mode === 'grant') values.set(name, value);
      else if (granted === undefined) values.delete(name);
      else values.set(name, { name, value: 0, negated: false, skip: false, granted });
      return null;
    },
    'permissions:copy-values': ({ target, sourceGroupId, targetGroupId }) => {
      const kind = `${target}-group` as const;
      held.set(keyOf({ kind, groupId: targetGroupId }), new Map(valuesOf({ kind, groupId: sourceGroupId })));
      return null;
    },
    'permissions:create-group': ({ target, name, type, templateGroupId }) =>
      addGroup(target, name, type, templateGroupId),
    'permissions:copy-group': ({ target, name, type, sourceGroupId }) =>
      addGroup(target, name, type, sourceGroupId),
    'permissions:rename-group': ({ target, groupId, name }) => {
      groups[target] = groups[target].map((group) => (group.id === groupId ? { ...group, name } : group));
      changed(target, groupId, 'rename');
      return null;
    },
    'permissions:delete-group': ({ target, groupId }) => {
      groups[target] = groups[target].filter(({ id }) => id !== groupId);
      changed(target, groupId, 'delete');
      return null;
    },
    'permissions:add-group-client': ({ groupId, clientDatabaseId }) => (
      membersOf(groupId).add(clientDatabaseId),
      null
    ),
    'permissions:remove-group-client': ({ groupId, clientDatabaseId }) => (
      membersOf(groupId).delete(clientDatabaseId),
      null
    ),
    'permissions:list-group-clients': ({ groupId }) =>
      [...membersOf(groupId)].map((id) => ({ clientDatabaseId: id, uniqueId: `uid/${id}=` })),
    'permissions:resolve-client-database-id': ({ clientId, uniqueId }) => ({
      clientDatabaseId: clientId ?? Number(uniqueId?.replace(/\D/g, '')),
    }),
    'connection:get-permission-overview': ({ clientDatabaseId, channelId }) =>
      groupCount > 0 ? overviewOf(clientDatabaseId, channelId) : [],
  };
}

// Removes the `connectionId` from a request's payload. What remains names the group, channel or person.
const subjectOf = ({ connectionId: _, ...subject }: Subject & { connectionId?: string }) =>
  subject as Subject;
