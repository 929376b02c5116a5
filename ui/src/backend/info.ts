import type { ChannelForm } from './connection';

// The settings of a server, under their names in the protocol.
export interface ServerForm {
  virtualserver_name: string;
  virtualserver_password: string | null; // the page never gets it; a text sets a new one, null removes it
  virtualserver_flag_password: boolean; // the server has a password
  virtualserver_unique_identifier: string;
  virtualserver_welcomemessage: string;
  virtualserver_hostmessage: string;
  virtualserver_hostmessage_mode: number; // 0 = not shown
  virtualserver_hostbanner_gfx_url: string;
  virtualserver_hostbanner_url: string;
  virtualserver_hostbanner_gfx_interval: number; // seconds
  virtualserver_hostbanner_mode: number;
  virtualserver_hostbutton_tooltip: string;
  virtualserver_hostbutton_url: string;
  virtualserver_hostbutton_gfx_url: string;
  virtualserver_name_phonetic: string;
  virtualserver_maxclients: number;
  virtualserver_reserved_slots: number;
  virtualserver_icon_id: number;
  virtualserver_max_upload_total_bandwidth: number; // -1 = unlimited, as in the next three values
  virtualserver_upload_quota: number;
  virtualserver_max_download_total_bandwidth: number;
  virtualserver_download_quota: number;
  virtualserver_antiflood_points_tick_reduce: number;
  virtualserver_antiflood_points_needed_command_block: number;
  virtualserver_antiflood_points_needed_ip_block: number;
  virtualserver_needed_identity_security_level: number;
  virtualserver_codec_encryption_mode: number;
  virtualserver_default_server_group: number;
  virtualserver_default_channel_group: number;
  virtualserver_default_channel_admin_group: number;
  virtualserver_complain_autoban_count: number;
  virtualserver_complain_autoban_time: number;
  virtualserver_complain_remove_time: number;
  virtualserver_min_clients_in_channel_before_forced_silence: number;
  virtualserver_channel_temp_delete_delay_default: number;
  virtualserver_priority_speaker_dimm_modificator: number; // decibels
  virtualserver_weblist_enabled: boolean;
  virtualserver_log_client: boolean;
  virtualserver_log_channel: boolean;
  virtualserver_log_server: boolean;
  virtualserver_log_query: boolean;
  virtualserver_log_permissions: boolean;
  virtualserver_log_filetransfer: boolean;
}

export interface TrafficCounters {
  packetsReceived: number;
  packetsSent: number;
  bytesReceived: number;
  bytesSent: number;
  bandwidthReceivedLastSecond: number;
  bandwidthSentLastSecond: number;
  bandwidthReceivedLastMinute: number;
  bandwidthSentLastMinute: number;
}

export interface ServerConnectionInfo extends TrafficCounters {
  name: string;
  version: string;
  platform: string;
  license: string;
  uptime: string; // in German words
  address: string;
  pingMs: number;
  packetLossPercent: number;
  filetransferBandwidthReceived: number;
  filetransferBandwidthSent: number;
  filetransferBytesReceived: number;
  filetransferBytesSent: number;
}

// Statistics about the network traffic; -1 = unknown.
export interface Traffic extends TrafficCounters {
  packetLossTotalPercent: number;
  packetLossIncomingPercent: number;
  packetLossOutgoingPercent: number;
}

export interface ClientConnectionInfo {
  clientId: number;
  nickname: string;
  connectedTimeMs: number;
  idleTimeMs: number;
  pingMs: number;
  pingDeviationMs: number;
  address: string;
  total: Traffic;
  speech: Traffic;
  keepalive: Traffic;
  control: Traffic;
  filetransferBandwidthReceived: number;
  filetransferBandwidthSent: number;
  monthBytesDownloaded: number;
  monthBytesUploaded: number;
  downloadQuota: number | 'unlimited';
  uploadQuota: number | 'unlimited';
}

export interface ChannelInfo {
  id: string;
  name: string;
  topic: string;
  description: string;
  codec: string;
  properties: string[]; // labels in German, like 'Permanent' or 'Passwort'
  currentClients: number;
  maxClients: number | 'unlimited';
  moderated: boolean;
}

export interface NeededPowers {
  join: number;
  view: number;
  subscribe: number;
  descriptionView: number;
  modify: number;
  delete: number;
  browse: number;
  upload: number;
  download: number;
  rename: number;
  directoryCreate: number;
}

// The current values of a channel, for the form that edits it. Only send the changed values back.
export interface ChannelDetails extends Required<Omit<ChannelForm, 'isDefault' | 'password'>> {
  channelId: string;
  passwordSet: boolean;
  isDefault: boolean;
  siblings: { channelId: string; name: string }[];
  neededPowers: NeededPowers | null; // null = they could not be read, so they cannot be edited
}

export interface Badge {
  id: number;
  name: string;
  imageUrl: string;
}

export interface UserInfo {
  id: string;
  nickname: string;
  isOwnClient: boolean;
  channelName: string;
  ping: number | null;
  description: string;
  talkRequest: boolean;
  talkRequestMessage: string;
  country: string;
  version: string;
  onlineSince: string; // in German words
  badges: Badge[];
  serverGroups: string[];
  channelGroup: string;
  isRecording: boolean;
  activity: { kind: 'game' | 'music'; name: string; detail: string | null } | null;
  databaseId?: number;
  platform?: string;
  lastConnectedAt?: number; // seconds since 1970
  forumAccount?: string;
  uniqueId?: string;
  avatarHash?: string;
}

declare module './channels' {
  interface Requests {
    // Tells the backend which node of the channel tree the user has selected. Until the next login, the
    // backend then sends an event when the details of this node change.
    'connection:select-node': [OnServer<{ nodeId: string }>, string];

    'connection:get-editable-server-properties': [OnServer, ServerForm | null];
    'connection:edit-server': [OnServer<Partial<ServerForm>>, null];
    'connection:get-server-connection-info': [OnServer, ServerConnectionInfo];
    'connection:get-client-connection-info': [
      OnServer<{ clientId: number; uniqueId?: string }>,
      ClientConnectionInfo | null,
    ];

    'connection:get-channel-info': [OnServer<{ channelId: string }>, ChannelInfo | null];
    'connection:refresh-channel-info': [OnServer<{ channelId: string }>, ChannelInfo | null];
    'connection:get-channel-edit-details': [
      OnServer<{ channelId: string; refresh?: boolean }>,
      ChannelDetails,
    ];
    'connection:edit-channel': [
      OnServer<ChannelForm & { channelId: string; neededPowers?: Partial<NeededPowers> | null }>,
      null,
    ];
    'connection:move-channel': [
      OnServer<{ channelId: string; parentChannelId?: string; orderAfterChannelId?: string }>,
      null,
    ];
    'connection:move-channels': [
      OnServer<{ channelIds: string[]; targetChannelId: string; mode: 'before' | 'after' | 'into' }>,
      null,
    ];
    'connection:subscribe-channel': [OnServer<{ channelId: string; subscribe: boolean }>, null];
    'connection:subscribe-all-channels': [OnServer<{ subscribe: boolean }>, null];

    'connection:get-user-info': [OnServer<{ userId: string }>, UserInfo | null];
    'connection:refresh-user-info': [OnServer<{ userId: string }>, UserInfo | null];
    'connection:set-client-talker': [OnServer<{ clientId: number; enabled: boolean }>, null];
    'connection:request-talk-power': [OnServer<{ enabled: boolean; message?: string }>, null];
    'connection:set-own-channel-commander': [OnServer<{ enabled: boolean }>, null];
    'connection:edit-client-description': [OnServer<{ clientId: number; description: string }>, null];
    'connection:set-client-channel-group': [
      OnServer<{ channelId: string; clientDatabaseId: number; channelGroupId: number }>,
      null,
    ];
    'connection:set-away': [OnServer<{ away: boolean; message?: string; alltabs?: boolean }>, null];
  }
  interface Events {
    'connection:on-channel-info-changed': { connectionId: string; channelInfo: ChannelInfo };
    'connection:on-user-info-changed': { connectionId: string; userInfo: UserInfo };
  }
}
