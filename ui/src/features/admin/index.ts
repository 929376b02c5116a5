import { Tag } from 'lucide-react';
import { onEvent, outcomeText, quietly, request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { showNotice } from '../../stores/dialogs';
import { onLogin, onServer, type Server, serverById } from '../../stores/servers';
import { t } from '../../texts';
import type { Feature } from '../feature';
import type { MenuEntries } from '../../stores/menuLines';
import { openAbout, openAdmin, openTool, peopleFrom } from './open';

function against(server: Server, people: ClientNode[]): MenuEntries {
  const known = peopleFrom(people);
  return [
    {
      label: t('ban.menu'),
      needs: ['i_client_ban_power', 'b_client_ban_create'],
      run: () => quietly(import('./askBan').then(({ askBan }) => askBan(server, people))),
    },
    {
      label: t('complaint.menu'),
      needs: ['i_client_complain_power'],
      disabled: known.length === 0,
      run: () => openAbout(server, 'complaintForm', known),
    },
  ];
}

function administration(server: Server | null): MenuEntries {
  const tool = (label: string, open: (of: Server) => void, ...needs: string[]) => ({
    label,
    disabled: !server,
    ...(needs.length > 0 && { needs }),
    run: () => server && open(server),
  });
  return [
    tool(t('adminTools.inbox'), (of) => openTool(of, 'inbox')),
    tool(
      t('menu.asks', { label: t('window.privilegeKeyUse') }),
      (of) => openAdmin(of, 'privilege-key-use'),
      'b_virtualserver_token_use',
    ),
    '-',
    tool(t('window.banList'), (of) => openAdmin(of, 'ban-list'), 'b_client_ban_list'),
    tool(t('adminTools.complaints'), (of) => openTool(of, 'complaints'), 'b_client_complain_list'),
    tool(t('window.clientDb'), (of) => openAdmin(of, 'client-db'), 'b_virtualserver_client_dblist'),
    tool(t('adminTools.serverLog'), (of) => openTool(of, 'serverLog'), 'b_virtualserver_log_view'),
    '-',
    tool(t('window.privilegeKeys'), (of) => openAdmin(of, 'privilege-keys'), 'b_virtualserver_token_list'),
    tool(
      t('adminTools.tempPasswords'),
      (of) => openTool(of, 'tempPasswords'),
      'b_virtualserver_temporary_passwords',
    ),
    tool(
      t('window.queryManage'),
      (of) => openAdmin(of, 'query-manage'),
      'b_client_create_modify_query_login',
    ),
  ];
}

// After a login: tells the user about unread offline messages.
async function tellUnread(server: Server): Promise<void> {
  const unread = await request('connection:list-offline-messages', { ...onServer(server), onlyNew: true });
  const [only] = unread;
  if (!only) return;
  const name = server.status.get().info?.name ?? server.address;
  showNotice(
    unread.length === 1
      ? t('message.oneUnread', { sender: only.senderName, name })
      : t('message.unread', { count: unread.length, name }),
    false,
    { label: t('message.toInbox'), run: () => openTool(server, 'inbox') },
  );
}

export const admin: Feature = {
  windows: {
    'dialog/ban-list': () => import('./BanListWindow'),
    'dialog/client-db': () => import('./ClientDbWindow'),
    'dialog/privilege-keys': () => import('./PrivilegeKeysWindow'),
    'dialog/privilege-key-use': () => import('./PrivilegeKeyUseWindow'),
    'dialog/query-manage': () => import('./QueryManageWindow'),
    'dialog/admin-tool': () => import('./AdminToolWindow'),
  },
  settingsPages: [
    {
      name: 'nicknames',
      group: 'own',
      title: 'nicknames.title',
      Icon: Tag,
      needs: 'nicknames',
      load: () => import('./NicknamesPage'),
    },
  ],
  menus: {
    people(server, people) {
      const known = peopleFrom(people);
      return known.length > 0
        ? [
            {
              label: t('message.write'),
              needs: ['b_client_offline_textmessage_send'],
              run: () => openAbout(server, 'offlineMessageForm', known),
            },
          ]
        : [];
    },
    against,
    administration,
  },
  start() {
    onLogin((connectionId) => {
      const server = serverById(connectionId);
      if (server) quietly(tellUnread(server));
    });
    onEvent('connection:on-privilege-key-requested', ({ connectionId, serverName }) => {
      const server = serverById(connectionId);
      if (!server) return;
      showNotice(t('privilegeKey.requested', { name: serverName || server.address }), false, {
        label: t('privilegeKey.enter'),
        run: () => openAdmin(server, 'privilege-key-use'),
      });
    });
    onEvent('connection:on-privilege-key-used', ({ connectionId, serverName, failure }) => {
      const server = serverById(connectionId);
      if (!server) return;
      const name = serverName || server.address;
      if (!failure) return showNotice(`${name}: ${t('log.privilegeKeyUsed')}`);
      const reason =
        failure.kind === 'privilege-key'
          ? t('privilegeKey.invalid')
          : outcomeText(Object.assign(new Error(), failure));
      showNotice(`${name}: ${reason}`, true, {
        label: t('privilegeKey.enter'),
        run: () => openAdmin(server, 'privilege-key-use'),
      });
    });
  },
};
