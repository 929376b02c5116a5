import { clientIdOf } from '../../actions/people';
import { request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { connections, type Server } from '../../stores/servers';
import { t } from '../../texts';
import type { Feature } from '../feature';
import type { MenuEntry } from '../../stores/menuLines';
import { assignmentEntries, assignmentEntry } from './assign';
import { preloadEditor } from './preloadEditor';
import { groupsOf } from './groups';
import { may } from '../../stores/rights';

// Loads permissions and groups as soon as there is a connection, so that even the first menu that opens has
// all its entries.
connections.subscribe(() => {
  for (const { id } of connections.get().list) {
    may(id);
    groupsOf(id, 'server');
    groupsOf(id, 'channel');
  }
});

const openEditor = async (server: Server, of: () => object) =>
  request('app:open-permission-editor-window', { connectionId: server.id, ...of() });

const editorEntry = (server: Server, needs: string[], of: () => object): MenuEntry => ({
  label: t('permissions.menu'),
  needs,
  run: () => run(openEditor(server, of)),
});

const groupLists = [
  'b_virtualserver_servergroup_permission_list',
  'b_virtualserver_channelgroup_permission_list',
];

export const permissions: Feature = {
  windows: {
    'permission-editor': (params) => {
      preloadEditor(params);
      return import('./EditorWindow');
    },
    'permission-group-create': () => import('./CreateGroupWindow'),
    'permission-group-rename': () => import('./RenameGroupWindow'),
    'server-group-assignment': () => import('./AssignmentWindow'),
  },
  menus: {
    against: (server, people) => [
      '-',
      ...assignmentEntries(server, people),
      ...(people.length === 1
        ? [
            editorEntry(
              server,
              ['b_client_permissionoverview_view', 'b_virtualserver_client_permission_list'],
              () => ({ tab: 'client', clientId: clientIdOf(server, people[0]!) }),
            ),
          ]
        : []),
    ],
    channel: (server, { id }) => [
      editorEntry(server, ['b_virtualserver_channel_permission_list'], () => ({
        tab: 'channel',
        channelId: id,
      })),
    ],
    self(server) {
      const self = server?.tree.self.get();
      return server && self ? [assignmentEntry(server, [self], t('serverGroups.own'))] : [];
    },
    administration: (server) =>
      server
        ? ['-', { ...editorEntry(server, groupLists, () => ({})), label: t('permissions.windowTitle') }]
        : [],
  },
};
