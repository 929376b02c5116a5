// The shapes that travel between the pages and the backend.

export type ConnectionState = 'connecting' | 'connected' | 'reconnecting' | 'disconnected' | 'error';

export interface ConnectionSummary {
  id: string;
  label: string;
  address: string;
  state: ConnectionState;
  away: boolean;
  awayMessage: string;
}

export interface ConnectionsSnapshot {
  activeConnectionId: string | null;
  connections: ConnectionSummary[];
}

export interface RemoteIcon {
  iconId: number;
  serverUniqueId: string;
  title?: string;
}

export interface Activity {
  kind: 'game' | 'music';
  name: string;
  detail?: string | null;
}

export type ChannelFlag =
  | 'spacer'
  | 'align-left'
  | 'align-center'
  | 'align-right'
  | 'align-repetitive'
  | 'own-channel'
  | 'password'
  | 'moderated'
  | 'full';

export type ClientFlag =
  | 'self'
  | 'can-talk'
  | 'is-talker'
  | 'talk-request'
  | 'talking'
  | 'whispering'
  | 'channel-commander'
  | 'away'
  | 'input-muted'
  | 'output-muted'
  | 'camera-live'
  | 'screen-live'
  | 'recording';

export interface ServerNode {
  id: string;
  type: 'server';
  name: string;
  parentId: null;
  icon: string | null;
  meta: { remoteIcon?: RemoteIcon | null; trailingIcons?: RemoteIcon[] } | null;
  children: ChannelNode[];
}

export interface ChannelNode {
  id: string;
  type: 'channel';
  name: string;
  parentId: string;
  icon: string | null;
  flags: ChannelFlag[];
  meta: {
    cid: string;
    parent: string;
    order: string;
    rawName: string;
    displayName: string;
    alignment: string | null;
    trailingIcons: RemoteIcon[];
  };
  children: (ClientNode | ChannelNode)[];
}

export interface ClientNode {
  id: string;
  type: 'user' | 'bot';
  name: string;
  parentId: string;
  icon: string | null;
  flags: ClientFlag[];
  meta: {
    clid: number;
    cid: number;
    uid: string | null;
    nickname: string;
    isSelf: boolean;
    canTalk: boolean;
    talking: boolean;
    talkPower: number;
    neededTalkPower: number;
    avatarHash: string | null;
    country: string | null;
    talkRequestMessage: string | null;
    awayMessage: string | null;
    serverGroups: string[];
    activity: Activity | null;
    trailingIcons: RemoteIcon[];
  };
}

export type TreeNode = ServerNode | ChannelNode | ClientNode;

// The same nodes by themselves: children are named, not contained.
type Flat<T> = T extends { children: unknown } ? Omit<T, 'children'> & { children: string[] } : T;
export type FlatNode = Flat<TreeNode>;
export type FlatChannel = Flat<ChannelNode>;

export interface TreePatch {
  changed: FlatNode[];
  removed: string[];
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
  bannerUrl: string | null;
  bannerMode: number;
  bannerLinkUrl: string | null;
  bannerInterval: number;
  hostButtonUrl: string | null;
  hostButtonIconUrl: string | null;
  hostButtonTooltip: string | null;
  iconId: number;
  uniqueId: string | null;
}

export interface ConnectLink {
  address: string;
  password: string | null;
  channelPassword: string | null;
  defaultChannel: string | null;
  nickname: string | null;
  privilegeKey: string | null;
  raw: string;
}

export interface ConnectPayload {
  address: string;
  identityId?: string;
  nickname?: string;
  password?: string;
  defaultChannel?: string;
  channelPassword?: string;
  privilegeKey?: string;
  label?: string;
  newTab?: boolean;
  reconnect?: string; // id of a lost connection: what is left out here is as it was there
}

// A saved server. It can be handed to `connection:connect` as it is.
export interface Bookmark {
  id: string;
  label: string;
  address: string;
  nickname?: string;
  password?: string;
  defaultChannel?: string;
  channelPassword?: string;
  identityId?: string;
  autoConnect?: boolean;
}

export interface Identity {
  id: string;
  name: string;
  securityLevel: number;
  uniqueId?: string;
  isDefault?: boolean;
  hasPrivateKey: boolean;
}

export interface ImportCounts {
  imported: number;
  skipped: number;
}

export interface EventLogEntry {
  id: string;
  timestamp: number;
  text: string;
  level: 'info' | 'warn' | 'error' | 'system';
  connectionId: string;
}

export interface ChatMessage {
  id: string;
  channelId: string;
  timestamp: number;
  author: string;
  text: string;
  connectionId: string;
  authorUid?: string;
  authorClid?: number;
  targetMode?: number;
  own?: boolean;
}

export interface Poke {
  connectionId?: string;
  invokerId: number;
  invokerName: string;
  invokerUid?: string;
  message: string;
  serverName: string;
  timestamp: number;
}

export interface DisconnectNotice {
  title: string;
  message: string;
  reasonId: number | null;
  reconnecting: boolean;
  serverName: string;
  timestamp: number;
  connectionId: string;
}

export interface LinkPreview {
  url: string;
  title: string;
  description: string;
  image: string;
  siteName: string;
}

export interface WhisperTarget {
  listId?: string;
  label?: string;
  nickname?: string;
  userId?: string;
  clientIds?: number[];
  channelIds?: number[];
}

export interface WhisperList {
  clientIds: number[];
  channelIds: number[];
}

export interface VoiceState {
  muted: boolean;
  deafened: boolean;
  talking: boolean;
  voiceActivation: boolean;
  pushToTalk: boolean;
  pttHeld: boolean;
  micElsewhereActive: boolean;
  whisperHeld: boolean;
  nativeVoice: boolean;
  inputDeviceId: string;
  outputDeviceId: string;
  activationThreshold: number | null;
  whisperTarget: WhisperTarget | null;
  whisperList?: WhisperList; // nobody else hears the user; absent = everybody in his channel does
  audioError: string;
}

export interface AudioDevice {
  id: string;
  name: string;
  driver: string;
  isDefault: boolean;
}

export type VoiceActivationMode = 'volume-gate' | 'hybrid' | 'automatic';

export interface AudioPreferences {
  inputDeviceId: string;
  outputDeviceId: string;
  inputDeviceName: string;
  outputDeviceName: string;
  captureBackend: string;
  playbackBackend: string;
  masterVolume: number;
  microphoneVolume: number;
  playbackBoost: number;
  voiceActivation: boolean;
  pushToTalk: boolean;
  activationThreshold: number;
  rnnoise: boolean;
  noiseSuppressionStrength: number;
  autoGain: boolean;
  echoCancellation: boolean;
  voiceActivationMode: VoiceActivationMode;
}

export interface WhisperHold {
  id: string;
  binding: string;
  label: string;
  targetCount: number;
  targetUids: string[];
  targetChannelIds: number[];
}

export interface SpatialClient {
  clientId: number;
  nickname: string | null;
  uiX: number;
  uiZ: number;
}

export interface SpatialState {
  enabled: boolean;
  source: string;
  pluginLocked: boolean;
  listener: { x: number; y: number; z: number; yawDeg: number };
  clients: SpatialClient[];
  connection?: string;
}

export interface SpatialRequest {
  connectionId?: string;
  clients?: { clientId: number; nickname?: string; uiX?: number; uiZ?: number }[];
  reset?: boolean;
  enabled?: boolean;
  seed?: boolean;
  prune?: boolean;
  centerAll?: boolean;
  arrangeAroundMe?: { radius?: number; angleStep?: number };
}

export interface ViewPreferences {
  showToolbar: boolean;
  showServerTabs: boolean;
  showStatusBar: boolean;
  showMasterVolume: boolean;
  showHostBanner: boolean;
  showInfoPanel: boolean;
  showSeasonalEffects: boolean;
  channelTreePoppedOut: boolean;
}

export interface ContextMenuItem {
  type?: 'separator' | 'checkbox' | 'normal';
  id?: string;
  label?: string;
  enabled?: boolean;
  checked?: boolean;
  icon?: string;
  submenu?: ContextMenuItem[];
}

export interface ChannelForm {
  name?: string;
  topic?: string;
  description?: string;
  phoneticName?: string;
  iconId?: number;
  neededTalkPower?: number;
  codec?: number;
  codecQuality?: number;
  deleteDelay?: number;
  password?: string;
  channelType?: 'permanent' | 'semi-permanent' | 'temporary';
  isDefault?: true;
  orderAfterChannelId?: string;
  encrypted?: boolean;
  maxClients?: number | 'unlimited';
  maxFamilyClients?: number | 'inherited' | 'unlimited';
}

export interface Autostart {
  supported: boolean;
  enabled: boolean;
  startHidden: boolean;
}

export interface AboutInfo {
  productName: string;
  version: string;
  protocolVersion: string;
  buildTimestamp: number; // Unix milliseconds
  buildType: string;
  channel: string;
  shellVersion?: string;
  webviewVersion: string;
  os: string;
  arch: string;
  packages?: Record<string, string[]>;
}

export type DialogView =
  | 'favorites'
  | 'contacts'
  | 'spatial-3d'
  | 'about'
  | 'changelog'
  | 'problem-report'
  | 'feature-request'
  | 'invite-friend'
  | 'client-log'
  | 'ban-list'
  | 'admin-tool'
  | 'client-db'
  | 'privilege-keys'
  | 'privilege-key-use'
  | 'query-manage'
  | 'bot-manage'
  | 'bot-add-song'
  | 'client-connection-info'
  | 'server-connection-info';
