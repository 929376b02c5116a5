import { keepingWindowOpen, oneByOne } from '../../actions/oneByOne';
import { quietly, request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { clientIdOf } from '../../actions/people';
import { openDialog, run } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import type { MenuEntries, MenuEntry } from '../../stores/menuLines';
import type { Group } from '../../backend/permissions';
import { groupsOf, withUniqueNames } from './groups';
import { confirmJoin } from './guestPower';
import { permissionsFor } from '../../stores/rights';

// Puts people into groups and takes them out, also several people at once.

const mostInMenu = 20;

const nameOf = ({ meta }: ClientNode): string => meta.nickname;

export type Share = 'all' | 'some' | 'none';

export function shareOf(people: ClientNode[], { id }: Group): Share {
  const members = people.filter(({ meta }) => meta.serverGroups.includes(String(id))).length;
  return members === 0 ? 'none' : members === people.length ? 'all' : 'some';
}

async function databaseId(server: Server, { meta: { uid, clid } }: ClientNode): Promise<number> {
  const { clientDatabaseId } = await request('permissions:resolve-client-database-id', {
    ...onServer(server),
    // Uses the unique id, if known: the client number may belong to another person by now.
    ...(uid ? { uniqueId: uid } : { clientId: clid }),
  });
  return clientDatabaseId;
}

// Adds people to a server group, or removes them if `isMember` is false. People for whom nothing changes are
// skipped, because the server would return an error for them. `before` tells who is a member so far: 'all' =
// all these people, 'none' = none of them, 'some' = those who are members in the channel tree. The tree may
// not show the effect of the user's previous click yet. So after a click that has added or removed all these
// people, pass 'all' or 'none'. Resolves to false if the user cancels.
export const setMembers = (
  server: Server,
  people: ClientNode[],
  group: Group,
  isMember: boolean,
  before: Share = 'some',
): Promise<boolean> =>
  keepingWindowOpen(async () => {
    const others = people.filter(({ meta }) => {
      const isNow = before === 'some' ? meta.serverGroups.includes(String(group.id)) : before === 'all';
      return isNow !== isMember;
    });
    const own = server.tree.self.get()?.meta.uid;
    const isConfirmed = isMember
      ? await confirmJoin(server, others.map(nameOf), group)
      : !others.some(({ meta }) => meta.uid && meta.uid === own) || (await confirmLeave(group));
    if (!isConfirmed) return false;
    const setAll = oneByOne(others, nameOf, async (person) =>
      request(isMember ? 'permissions:add-group-client' : 'permissions:remove-group-client', {
        ...onServer(server),
        groupId: group.id,
        clientDatabaseId: await databaseId(server, person),
      }),
    );
    await setAll();
    return true;
  });

// Asks for confirmation before the user leaves a group, because they may be unable to join it again.
export const confirmLeave = (group: Group): Promise<boolean> =>
  new Promise((answer) =>
    openDialog({
      title: t('serverGroups.leaveTitle', { name: group.name }),
      text: t('serverGroups.leaveText'),
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('serverGroups.leave'), kind: 'danger', run: () => answer(true) },
      ],
    }),
  );

const setChannelGroup = (server: Server, people: ClientNode[], { id }: Group): Promise<void> =>
  oneByOne(people, nameOf, async (person) =>
    request('connection:set-client-channel-group', {
      ...onServer(server),
      channelId: person.parentId,
      clientDatabaseId: await databaseId(server, person),
      channelGroupId: id,
    }),
  )();

const isRegular = ({ type }: Group) => type === 1;
const needs = permissionsFor.changeMembers;

// Client numbers are looked up at the click, not when the menu opens. The menu may be open for long, and
// another person may get the number.
const openAssignment = async (server: Server, people: ClientNode[]) =>
  request('app:open-server-group-assignment-window', {
    connectionId: server.id,
    clientId: people.map((person) => clientIdOf(server, person)).join(),
    nickname: people[0]!.meta.nickname,
    isSelf: people.every(({ meta }) => meta.isSelf),
  });

export const assignmentEntry = (server: Server, people: ClientNode[], label: string): MenuEntry => ({
  label,
  needs,
  run: () => run(openAssignment(server, people)),
});

export function assignmentEntries(server: Server, people: ClientNode[]): MenuEntries {
  const serverGroups = withUniqueNames((groupsOf(server.id, 'server').get() ?? []).filter(isRegular));
  const channelGroups = withUniqueNames((groupsOf(server.id, 'channel').get() ?? []).filter(isRegular));
  return [
    {
      label: t('serverGroups.title'),
      needs,
      submenu: [
        ...serverGroups.slice(0, mostInMenu).map((group) => {
          const isMember = shareOf(people, group) === 'all';
          return {
            label: group.name,
            checked: isMember,
            run: () => run(setMembers(server, people, group, !isMember)),
          };
        }),
        '-',
        assignmentEntry(server, people, t('serverGroups.search')),
      ],
    },
    {
      label: t('channelGroups.title'),
      needs,
      disabled: channelGroups.length === 0,
      submenu: [
        ...channelGroups.map((group) => ({
          label: group.name,
          checked: people.every(({ meta }) => meta.channelGroup === group.id),
          run: () => run(setChannelGroup(server, people, group)),
        })),
        '-',
        {
          label: t('channelGroups.elsewhere'),
          run: () =>
            quietly(
              import('./askChannelGroup').then(({ askChannelGroup }) =>
                askChannelGroup(
                  server,
                  people.map((person) => ({
                    name: person.meta.nickname,
                    databaseId: () => databaseId(server, person),
                  })),
                ),
              ),
            ),
        },
      ],
    },
  ];
}
