import type { Bookmark } from './bookmarks';
import type { Words } from '../texts';
import type { Failure } from './backend';
import type { ServerNode, TreePatch } from './tree';
import type { Microphone } from './voice';

export type ConnectionState = 'connecting' | 'connected' | 'reconnecting' | 'disconnected' | 'error';
// Nobody tries any more.
export const hasEnded = (state?: ConnectionState): boolean => state === 'disconnected' || state === 'error';

export interface ConnectionSummary {
  id: string;
  label: string;
  address: string;
  state: ConnectionState;
  wasThere: boolean; // a login has succeeded: there is something to see of the server
  away: boolean;
  awayMessage: string;
}

export interface ConnectionsSnapshot {
  activeConnectionId: string | null;
  connections: ConnectionSummary[];
  microphone: Microphone; // with this tab in front
}

export interface ServerInfo {
  name: string;
  address: string;
  version: string;
  platform: string;
  license: string;
  licenseId: number;
  onlineSince: string;
  currentClients: number;
  maxClients: number;
  channelCount: number;
  hasAllChannels: boolean; // the tree has no room for more
  bannerUrl: string | null;
  bannerMode: number;
  bannerLinkUrl: string | null;
  bannerInterval: number;
  hostButtonUrl: string | null;
  hostButtonIconUrl: string | null;
  hostButtonTooltip: string | null;
  welcomeMessage: string | null;
  hostMessage: string | null;
  hostMessageMode: 0 | 1 | 2 | 3; // none, shown, to be confirmed, the same before the server turns us away
  iconId: number;
  uniqueId: string | null;
}

export interface ConnectPayload {
  address: string;
  identityId?: string; // becomes the active one
  keepsActiveIdentity?: boolean; // it does not: a favourite says it for its server alone
  nickname?: string;
  password?: string;
  defaultChannel?: string;
  channelPassword?: string;
  privilegeKey?: string;
  label?: string;
  useForumIdentity?: boolean; // the server learns who the user is on the forum
  newTab?: boolean;
  reconnect?: string; // id of a lost connection: what is left out here is as it was there
  serverKey?: string; // the new key of a server, which the user has agreed to
}

export interface EventLogEntry {
  id: string;
  timestamp: number;
  text: string;
  words?: Words; // says the same, where something has failed
  level: 'info' | 'warn' | 'error' | 'system';
  isPlain?: boolean; // nothing in it is a link
  connectionId: string;
}

export interface DisconnectNotice {
  title: string;
  words: Words;
  reasonId: number | null;
  reconnecting: boolean;
  serverName: string;
  timestamp: number;
  connectionId: string;
}

// Whoever answers at the address of a known server has another key than it had.
export interface ServerKeyChange {
  connectionId: string;
  address: string;
  serverName: string;
  key: string;
  fingerprint: string;
}

// How it went with a favourite that connects at the start.
export interface FavoriteTried {
  favorite: Bookmark;
  failure: Pick<Failure, 'kind' | 'words'> | null;
}

// Numbers are given out again, so what is meant against one person names him too: it fails if it is somebody else.
export interface WhoExactly {
  clientId: number;
  uniqueId: string | null;
}

export interface ChannelForm {
  name?: string;
  topic?: string;
  description?: string | null; // null = it could not be read, so it stays
  phoneticName?: string;
  iconId?: number;
  neededTalkPower?: number;
  codec?: number;
  codecQuality?: number;
  deleteDelay?: number;
  password?: string;
  channelType?: 'permanent' | 'semi-permanent' | 'temporary';
  isDefault?: boolean; // it ends only when another channel becomes it
  orderAfterChannelId?: string;
  encrypted?: boolean;
  maxClients?: number | 'unlimited';
  maxFamilyClients?: number | 'inherited' | 'unlimited';
}

// What goes when a server is left.
export interface Losses {
  unread: number; // private messages
  hasDraft: boolean; // a message was begun
  files: number; // on their way
}

declare module './channels' {
  interface Requests {
    'connection:list': [null, ConnectionsSnapshot];
    'connection:set-active': [{ connectionId: string }, ConnectionsSnapshot];
    'connection:get-tree': [OnServer, ServerNode[]];
    'connection:get-server-info': [OnServer, ServerInfo | null];
    'connection:connect': [ConnectPayload, string];
    'connection:connect-favorites': [null, null]; // those that connect at the start
    'connection:get-login': [
      { connectionId: string },
      (Omit<Bookmark, 'id' | 'label'> & { cameAs?: string; privilegeKey?: string }) | null,
    ];
    'connection:get-losses': [{ connectionId?: string }, Losses]; // without an id those of all
    'connection:disconnect': [OnServer, string];
    'connection:disconnect-all': [null, string];
    'connection:get-quit-message': [null, string];
    'connection:set-quit-message': [{ message: string }, null];
    'connection:set-own-nickname': [OnServer<{ nickname: string }>, null];
    'connection:set-recording': [OnServer<{ recording: boolean }>, { recording: boolean }];
    'connection:kick-client': [OnServer<WhoExactly & { reasonId: 4 | 5; reason: string }>, null];
    'connection:move-clients': [
      OnServer<{ clientIds: number[]; channelId: string; password?: string }>,
      null,
    ];
    'connection:join-channel': [OnServer<{ channelId: string; password?: string }>, null];
    'connection:create-channel': [OnServer<ChannelForm & { parentChannelId?: string }>, null];
    'connection:delete-channel': [OnServer<{ channelId: string }>, null];
  }
  interface Events {
    'connection:on-connections-changed': ConnectionsSnapshot;
    'connection:on-state-changed': { connectionId: string; state: ConnectionState; words?: Words };
    'connection:on-tree-changed': { connectionId: string; tree: ServerNode[] };
    'connection:on-tree-patched': { connectionId: string } & TreePatch;
    'connection:on-server-info-changed': { connectionId: string; serverInfo: ServerInfo };
    'connection:on-talking-changed': {
      connectionId: string;
      clientId: number;
      talking: boolean;
      whispering: boolean;
    };
    'connection:on-event-log': EventLogEntry;
    'connection:on-disconnect-wanted': { connectionId: string }; // something would be lost
    'connection:on-disconnect-notice': DisconnectNotice;
    'connection:on-moved': { connectionId: string; message: string }; // the user, by somebody else
    'connection:on-channel-wished': { connectionId: string; channel: string }; // at the first login
    'connection:on-place-lost': { connectionId: string }; // after a lost line he is in another channel
    'connection:on-server-key-changed': ServerKeyChange;
    'connection:on-favorite-tried': FavoriteTried;
    'connection:on-favorites-held': null; // the program ended soon after they had connected
  }
}
