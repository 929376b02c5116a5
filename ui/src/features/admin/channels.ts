import type { Failure } from '../../backend/backend';
import type { PersonRef } from '../../backend/connection';

// All times are seconds since 1970, all durations seconds; 0 = for ever.
export interface BanForm {
  name?: string; // a regular expression for nicknames
  uid?: string;
  ip?: string;
  hwid?: string;
  reason?: string;
  durationSeconds?: number;
}
export interface Ban extends BanForm {
  banId: number;
  reason: string;
  durationSeconds: number;
  invokerName?: string;
  invokerUid?: string;
  created?: number;
}
export interface BanTrigger {
  nickname: string;
  uniqueId: string;
  hardwareId: string;
  ip: string;
  timestamp: number;
}
export type BanKind = 'uid' | 'ip' | 'hwid' | 'name';
export interface BanResult {
  banned: BanKind[];
  missing: BanKind[];
}

export interface PatternTest {
  verdict: 'usable' | 'invalid' | 'endless'; // endless = matching the pattern would take forever
  clientIds?: number[]; // the people on the server whose nicknames match the pattern
}

export interface PrivilegeKey {
  token: string;
  tokenId?: number;
  type: number; // 1 = a channel group in `channelId`, otherwise a server group
  groupId: number;
  channelId: number;
  created?: number;
  description: string;
}
export interface PrivilegeKeyAction {
  actionId: number;
  type: number;
  id1: number;
  id2: number;
  text: string;
}

export interface Complaint {
  targetDatabaseId: number;
  targetName: string;
  fromDatabaseId: number;
  fromName: string;
  message: string;
  timestamp: number;
}
export interface OfflineMessage {
  id: string;
  senderUid: string;
  senderName: string;
  subject: string;
  timestamp: number;
  read: boolean;
  message?: string; // only in the answer to `connection:get-offline-message`
}

export interface QueryLogin {
  username: string;
  uniqueId?: string;
  boundedServer?: number;
}
export interface KnownClient {
  clientDatabaseId: number;
  nickname: string;
  uniqueId: string;
  created: number;
  lastConnected: number;
  totalConnections: number;
  lastIp?: string;
  description?: string;
}

export interface TemporaryPassword {
  password: string;
  description: string;
  creatorUid: string;
  creatorName: string;
  start: number;
  end: number;
  channelId: number;
}
export interface ServerLogPage {
  lines: string[];
  lastPosition: number; // the `beginPosition` for the next, older page; 0 = no more pages
  fileSize: number;
}

export interface NicknameForm {
  nickname: string;
  host: string;
  port: number;
  targetType: 'domain' | 'ip';
}
export interface OwnNickname extends NicknameForm {
  id: number;
  expiresAt?: string;
}
export interface OwnNicknames {
  items: OwnNickname[];
  max: number;
  expiry_days: number;
}

declare module '../../backend/channels' {
  interface Requests {
    'connection:list-bans': [OnServer, Ban[]];
    'connection:add-ban': [OnServer<BanForm>, null];
    'connection:test-ban-pattern': [OnServer<{ pattern: string }>, PatternTest];
    'connection:edit-ban': [OnServer<BanForm & { banId: number }>, null];
    'connection:delete-ban': [OnServer<{ banId: number }>, null];
    'connection:list-ban-triggers': [
      OnServer<{ banId: number; offset?: number; limit?: number }>,
      BanTrigger[],
    ];
    'connection:ban-client': [
      OnServer<
        PersonRef & {
          banUid: boolean;
          banIp: boolean;
          banHwid: boolean;
          banName: boolean;
          durationSeconds: number;
          reason: string;
        }
      >,
      BanResult,
    ];

    'connection:list-privilege-keys': [OnServer, PrivilegeKey[]];
    'connection:create-privilege-key': [
      OnServer<{ type: 0 | 1; groupId: number; channelId?: number; description?: string }>,
      { token: string },
    ];
    'connection:edit-privilege-key': [
      OnServer<{ token: string; description?: string; deleteActionIds?: number[] }>,
      null,
    ];
    'connection:delete-privilege-key': [OnServer<{ token: string }>, null];
    'connection:use-privilege-key': [OnServer<{ token: string }>, null];
    'connection:get-privilege-key-actions': [OnServer<{ token: string }>, PrivilegeKeyAction[]];

    'connection:list-complaints': [OnServer<{ targetDatabaseId?: number }>, Complaint[]];
    'connection:add-complaint': [OnServer<{ targetDatabaseId: number; message: string }>, null];
    'connection:delete-complaint': [OnServer<{ targetDatabaseId: number; fromDatabaseId: number }>, null];
    'connection:delete-complaints': [OnServer<{ targetDatabaseId: number }>, null];
    'connection:send-offline-message': [
      OnServer<{ recipientUid: string; subject: string; message: string }>,
      null,
    ];
    'connection:list-offline-messages': [OnServer<{ onlyNew?: boolean }>, OfflineMessage[]];
    'connection:get-offline-message': [OnServer<{ id: string }>, OfflineMessage];
    'connection:delete-offline-message': [OnServer<{ id: string }>, null];

    'connection:list-queries': [OnServer, QueryLogin[]];
    'connection:create-query': [OnServer<{ username: string }>, { username: string; password: string }];
    'connection:delete-query': [OnServer<{ username: string }>, null];
    // Returns about 2,000 known people at most. `start` is the position of the first one.
    'connection:list-client-db': [OnServer<{ start?: number; duration?: number }>, KnownClient[]];
    'connection:find-client-db': [OnServer<{ pattern: string; byUniqueId?: boolean }>, KnownClient[]];
    'connection:get-client-db-info': [OnServer<{ clientDatabaseId: number }>, KnownClient | null];
    'connection:delete-client-db': [OnServer<{ clientDatabaseId: number }>, null];

    'connection:list-temporary-server-passwords': [OnServer, TemporaryPassword[]];
    'connection:create-temporary-server-password': [
      OnServer<{
        password: string;
        durationSeconds: number;
        description?: string;
        channelId?: number;
        channelPassword?: string;
      }>,
      null,
    ];
    'connection:delete-temporary-server-password': [OnServer<{ password: string }>, null];
    'connection:view-server-log': [
      OnServer<{ lines?: number; instance?: boolean; beginPosition?: number }>,
      ServerLogPage,
    ];

    'server-nicknames:list': [null, OwnNicknames];
    'server-nicknames:create': [NicknameForm, OwnNicknames];
    'server-nicknames:update': [NicknameForm & { id: number }, OwnNicknames];
    'server-nicknames:delete': [{ id: number }, OwnNicknames];
  }
  interface Events {
    // Sent when a new server waits for its privilege key. The owner of the server enters this key to become
    // an administrator.
    'connection:on-privilege-key-requested': { connectionId: string; serverName: string };
    // The result of using a privilege key that the user entered when they connected.
    'connection:on-privilege-key-used': {
      connectionId: string;
      serverName: string;
      failure: Pick<Failure, 'kind' | 'words'> | null;
    };
  }
}
