import type { OnServer } from './channels';

export type GroupTarget = 'server' | 'channel';

export interface Group {
  id: number;
  name: string;
  type: number; // 0 = template, 1 = regular, 2 = query
  iconId: number;
  sortId: number;
  savedb: boolean;
  nameMode: number; // the group's name in the tree: 0 = hidden, 1 = before its members' names, 2 = after them
}

// The owner of permissions: a group, a channel, a person, or a person in a certain channel.
export type Subject =
  | { kind: 'server-group' | 'channel-group'; groupId: number }
  | { kind: 'channel'; channelId: number }
  | { kind: 'client'; clientDatabaseId: number }
  | { kind: 'client-channel'; clientDatabaseId: number; channelId: number };

export interface PermissionValue {
  name: string;
  value: number;
  negated: boolean;
  skip: boolean;
  granted?: number; // the power that somebody needs to change this permission
  // If a permission has only a grant (`granted`), its `value` is 0, too. `isSet` is true if somebody has
  // really set the value to 0.
  isSet?: true;
}

export interface PermissionInfo {
  id: number;
  name: string;
  description: string;
}

export interface CatalogGroup {
  id: string;
  name: string;
  permissions: PermissionInfo[];
  children: CatalogGroup[];
}

export interface Catalog {
  permissions: PermissionInfo[];
  groups: CatalogGroup[];
}

export interface GroupMember {
  clientDatabaseId: number;
  uniqueId?: string;
  nickname?: string;
}

type ValueMode = 'value' | 'grant';

export interface PermissionSource {
  // where the value is set: 0 server group, 1 person, 2 channel, 3 channel group, 4 person in a channel
  type: number;
  id1: number;
  id2: number;
  permissionId: number;
  value: number | null;
  negated: boolean;
  skip: boolean;
  granted: boolean; // true = `value` is a grant: it does not set the permission, but lets people change it
}

declare module './channels' {
  interface Requests {
    'connection:get-permission-overview': [
      OnServer<{ clientDatabaseId: number; channelId?: number }>,
      PermissionSource[],
    ];
    'permissions:get-own': [OnServer, { known: boolean; values: Record<string, number> }];
    'permissions:get-catalog': [OnServer, Catalog];
    'permissions:list-groups': [OnServer<{ target: GroupTarget; live?: boolean }>, Group[]];
    'permissions:list-values': [OnServer<Subject>, PermissionValue[]];
    'permissions:set-value': [
      OnServer<{
        subject: Subject;
        name: string;
        mode: ValueMode;
        value: number;
        negated?: boolean;
        skip?: boolean;
      }>,
      null,
    ];
    'permissions:remove-value': [OnServer<{ subject: Subject; name: string; mode: ValueMode }>, null];
    'permissions:copy-values': [
      OnServer<{ target: GroupTarget; sourceGroupId: number; targetGroupId: number }>,
      null,
    ];
    'permissions:create-group': [
      OnServer<{ target: GroupTarget; name: string; type?: number; templateGroupId?: number }>,
      Group,
    ];
    'permissions:rename-group': [OnServer<{ target: GroupTarget; groupId: number; name: string }>, null];
    'permissions:delete-group': [OnServer<{ target: GroupTarget; groupId: number }>, null];
    'permissions:copy-group': [
      OnServer<{ target: GroupTarget; sourceGroupId: number; name: string; type?: number }>,
      Group,
    ];
    'permissions:add-group-client': [OnServer<{ groupId: number; clientDatabaseId: number }>, null];
    'permissions:remove-group-client': [OnServer<{ groupId: number; clientDatabaseId: number }>, null];
    'permissions:list-group-clients': [OnServer<{ groupId: number }>, GroupMember[]];
    'permissions:resolve-client-database-id': [
      OnServer<{ clientId?: number; uniqueId?: string }>,
      { clientDatabaseId: number },
    ];

    'app:open-permission-editor-window': [
      OnServer<{
        tab?: string;
        groupId?: number;
        channelId?: string;
        clientId?: number;
        clientDatabaseId?: number;
      }>,
      Ok,
    ];
    'app:open-permission-group-create-window': [OnServer<{ target: GroupTarget }>, Ok];
    'app:open-permission-group-rename-window': [
      OnServer<{ target: GroupTarget; groupId: number; name: string }>,
      Ok,
    ];
    'app:open-server-group-assignment-window': [
      // For several people, `clientId` contains all their client numbers, such as '4,17'.
      OnServer<{ clientId: string; clientDatabaseId?: number; nickname: string; isSelf?: boolean }>,
      Ok,
    ];
  }
  interface Events {
    // Sent when one of the user's own permissions has changed. After a login there are hundreds of these
    // events, one for each permission.
    'permissions:on-own-changed': { connectionId: string };
    'permissions:on-groups-changed': {
      connectionId: string;
      target: GroupTarget;
      groupId?: number;
      reason: 'create' | 'rename' | 'delete' | 'copy' | 'update';
    };
  }
}
