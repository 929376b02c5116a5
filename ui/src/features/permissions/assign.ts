import { request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { run } from '../../stores/dialogs';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';
import type { MenuEntries } from '../feature';
import type { Group } from './channels';
import { groupsOf } from './groups';
import { may } from './own';

// Groups of people, also of several at once.

const mostInMenu = 20;

export type Share = 'all' | 'some' | 'none';

export function shareOf(people: ClientNode[], { id }: Group): Share {
  const members = people.filter(({ meta }) => meta.serverGroups.includes(String(id))).length;
  return members === 0 ? 'none' : members === people.length ? 'all' : 'some';
}

async function databaseId(server: Server, { meta: { uid, clid } }: ClientNode): Promise<number> {
  const { clientDatabaseId } = await request('permissions:resolve-client-database-id', {
    connectionId: server.id,
    // A number may be somebody else's by now.
    ...(uid ? { uniqueId: uid } : { clientId: clid }),
  });
  return clientDatabaseId;
}

// Those who are as they should be already are left alone: the server would refuse it.
export async function setMembers(
  server: Server,
  people: ClientNode[],
  group: Group,
  isMember: boolean,
): Promise<void> {
  const others = people.filter(({ meta }) => meta.serverGroups.includes(String(group.id)) !== isMember);
  await Promise.all(
    others.map(async (person) =>
      request(isMember ? 'permissions:add-group-client' : 'permissions:remove-group-client', {
        connectionId: server.id,
        groupId: group.id,
        clientDatabaseId: await databaseId(server, person),
      }),
    ),
  );
}

const setChannelGroup = (server: Server, people: ClientNode[], { id }: Group): Promise<unknown> =>
  Promise.all(
    people.map(async (person) =>
      request('connection:set-client-channel-group', {
        connectionId: server.id,
        channelId: person.parentId,
        clientDatabaseId: await databaseId(server, person),
        channelGroupId: id,
      }),
    ),
  );

const isRegular = ({ type }: Group) => type === 1;

export function assignmentEntries(server: Server, people: ClientNode[]): MenuEntries {
  const serverGroups = (groupsOf(server.id, 'server').get() ?? []).filter(isRegular);
  const channelGroups = (groupsOf(server.id, 'channel').get() ?? []).filter(isRegular);
  const openWindow = () =>
    run(
      request('app:open-server-group-assignment-window', {
        connectionId: server.id,
        clientId: people.map(({ meta }) => meta.clid).join(','),
        nickname: people.length === 1 ? people[0]!.meta.nickname : '',
        isSelf: people.every(({ meta }) => meta.isSelf),
      }),
    );
  return [
    ...(may(server.id, 'i_group_member_add_power', 'i_group_member_remove_power')
      ? [
          {
            label: t('serverGroups.title'),
            submenu: [
              ...serverGroups.slice(0, mostInMenu).map((group) => ({
                label: group.name,
                checked: shareOf(people, group) === 'all',
                run: () => run(setMembers(server, people, group, shareOf(people, group) !== 'all')),
              })),
              '-' as const,
              { label: t('serverGroups.search'), run: openWindow },
            ],
          },
          ...(channelGroups.length > 0
            ? [
                {
                  label: t('channelGroups.title'),
                  submenu: channelGroups.map((group) => ({
                    label: group.name,
                    run: () => run(setChannelGroup(server, people, group)),
                  })),
                },
              ]
            : []),
        ]
      : []),
  ];
}
