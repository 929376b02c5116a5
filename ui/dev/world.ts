import type { ViewPreferences } from '../src/backend/app';
import type { Bookmark } from '../src/backend/bookmarks';
import type { ServerInfo } from '../src/backend/connection';
import type { Identity } from '../src/backend/identity';
import type { ChannelFlag, ChannelNode, ClientFlag, ClientNode, ServerNode } from '../src/backend/tree';
import type { ChannelDetails, ServerForm } from '../src/backend/info';
import type { AudioPreferences, VoiceState } from '../src/backend/voice';
import type {
  ChannelInfo,
  ClientConnectionInfo,
  ServerConnectionInfo,
  Traffic,
  UserInfo,
} from '../src/backend/info';

// Mock servers and people for the dev server and the tests.

export const client = (
  clid: number,
  cid: number,
  nickname: string,
  flags: ClientFlag[] = [],
  more: Partial<ClientNode['meta']> = {},
): ClientNode => ({
  id: `u-${clid}`,
  type: 'user',
  name: nickname,
  parentId: `ch-${cid}`,
  icon: 'user',
  flags,
  meta: {
    clid,
    cid,
    uid: `uid/${clid}=`,
    nickname,
    isSelf: flags.includes('self'),
    canTalk: true,
    talking: flags.includes('talking'),
    talkPower: 0,
    neededTalkPower: 0,
    avatarHash: null,
    country: 'DE',
    talkRequestMessage: null,
    awayMessage: null,
    serverGroups: ['7'],
    channelGroup: 7,
    activity: null,
    trailingIcons: [],
    ...more,
  },
});

export const channel = (
  cid: number,
  name: string,
  children: ChannelNode['children'] = [],
  flags: ChannelFlag[] = [],
  parent = 0,
): ChannelNode => ({
  id: `ch-${cid}`,
  type: 'channel',
  name,
  parentId: parent ? `ch-${parent}` : 'server-root',
  icon: flags.includes('spacer') ? null : 'channel',
  flags,
  meta: {
    cid: String(cid),
    parent: String(parent),
    order: '0',
    rawName: name,
    displayName: name,
    alignment: null,
    trailingIcons: [],
  },
  children,
});

export const server = (name: string, children: ChannelNode[]): ServerNode => ({
  id: 'server-root',
  type: 'server',
  name,
  parentId: null,
  icon: 'server',
  meta: null,
  children,
});

const icons = (...ids: [iconId: number, title?: string][]) => ({
  trailingIcons: ids.map(([iconId, title]) => ({ iconId, serverUniqueId: 'abc=', title })),
});

export const smallServer = (): ServerNode[] => [
  server('Harbour Lights', [
    channel(1, 'Willkommen', [], ['spacer', 'align-center']),
    channel(
      2,
      'Lobby',
      [
        client(1, 2, 'Mira', ['self', 'can-talk'], { avatarHash: 'mira', ...icons([200, 'Team']) }),
        client(2, 2, 'Jonas Weidenfeller', ['can-talk', 'talking'], {
          avatarHash: 'jonas',
          ...icons([300, 'Admin'], [200, 'Team'], [4_000_000]),
        }),
        client(3, 2, 'Aylin', ['can-talk', 'input-muted'], {
          activity: { kind: 'music', name: 'Nightdrive', detail: 'The Lanterns' },
        }),
        client(4, 2, 'Tom_from_accounting', ['can-talk', 'away', 'input-muted', 'output-muted'], {
          awayMessage: 'Kaffee',
        }),
      ],
      ['own-channel'],
    ),
    channel(3, '─', [], ['spacer', 'align-repetitive']),
    channel(4, 'Spiele', [
      client(5, 4, 'Rasmus', ['can-talk', 'channel-commander'], {
        avatarHash: 'rasmus',
        ...icons([4_000_014, 'Runde'], [4_000_021, 'Turnier']),
        activity: { kind: 'game', name: 'Deep Harbour' },
      }),
      client(6, 4, 'Élodie', ['can-talk', 'recording']),
      channel(5, 'Schach', [client(7, 5, 'Knight to e5', ['can-talk'])], [], 4),
      channel(6, 'Turnier am Wochenende – Anmeldung bis Freitag', [], ['password'], 4),
    ]),
    channel(
      7,
      'Vortrag',
      [
        client(8, 7, 'Dr. Sørensen', ['can-talk', 'is-talker', 'screen-live']),
        client(9, 7, 'Noor', ['talk-request'], {
          canTalk: false,
          neededTalkPower: 50,
          talkRequestMessage: 'Kurze Frage',
        }),
      ],
      ['moderated'],
    ),
    channel(8, 'Ruhige Ecke', [{ ...client(10, 8, 'Jukebox', ['can-talk']), type: 'bot' }], ['full']),
  ]),
];

export function bigServer(people: number, channels: number): ServerNode[] {
  const rooms = Array.from({ length: channels }, (_, i) => channel(i + 1, `Room ${i + 1}`));
  for (let i = 0; i < people; i++) {
    const room = rooms[i % channels]!;
    room.children.push(
      client(i + 1, Number(room.meta.cid), `Person ${i + 1}`, i === 0 ? ['self', 'can-talk'] : ['can-talk'], {
        avatarHash: `a${i}`,
        ...icons([200, 'Team'], [4_000_000 + i, `Person ${i + 1}`]),
      }),
    );
  }
  return [server('Metropolis', rooms)];
}

export const serverInfo = (name: string): ServerInfo => ({
  name,
  address: 'harbour.example:9987',
  version: '3.2.1',
  platform: 'Linux',
  license: 'none',
  licenseId: 0,
  onlineSince: '12 Tage 4 Stunden 17 Minuten 5 Sekunden',
  currentClients: 9,
  maxClients: 64,
  channelCount: 8,
  hasAllChannels: true,
  bannerUrl: null,
  bannerMode: 0,
  bannerLinkUrl: null,
  bannerInterval: 0,
  hostButtonUrl: null,
  hostButtonIconUrl: null,
  hostButtonTooltip: null,
  welcomeMessage: 'Willkommen im Hafen! Der Plan steht auf [url=https://example.org]unserer Seite[/url].',
  hostMessage: null,
  hostMessageMode: 0,
  iconId: 0,
  uniqueId: 'abc=',
});

function find(nodes: (ServerNode | ChannelNode | ClientNode)[], id: string): ChannelNode | ClientNode | null {
  for (const node of nodes) {
    if (node.id === id && node.type !== 'server') return node;
    const below = 'children' in node ? find(node.children, id) : null;
    if (below) return below;
  }
  return null;
}

// Details about a person that the backend only has after a request to the server.
export function userInfo(tree: ServerNode[], id: string, isAsked = false): UserInfo | null {
  const node = find(tree, id);
  if (!node || node.type === 'channel') return null;
  const { nickname, isSelf, clid, talkRequestMessage } = node.meta;
  return {
    id,
    nickname,
    isOwnClient: isSelf,
    channelName: '',
    ping: isAsked ? 20 + clid * 13 : null,
    description: clid === 2 ? 'Baut den [b]Turnierplan[/b] und antwortet abends.' : '',
    talkRequest: node.flags.includes('talk-request'),
    talkRequestMessage: talkRequestMessage ?? '',
    country: 'DE',
    version: isAsked ? '4.3.4 [Build: 1766000000]' : 'Unbekannt',
    onlineSince: 'Unbekannt',
    ...(clid === 2 && { forumAccount: 'Leuchtturmwärter (Premium)' }),
    badges: clid === 2 ? [{ id: 3, name: 'Leuchtturm 2025', imageUrl: '' }] : [],
    serverGroups: clid === 2 ? ['Server Admin', 'Turnierleitung', 'Donnerstagsrunde'] : ['Gast'],
    channelGroup: clid === 2 ? 'Channel Admin' : 'Unbekannt',
    isRecording: false,
    activity: null,
    ...(isAsked && { platform: 'Linux', lastConnectedAt: Date.now() / 1000 - 8000 }),
  };
}

export function channelInfo(tree: ServerNode[], id: string, isAsked = false): ChannelInfo | null {
  const node = find(tree, id);
  if (node?.type !== 'channel') return null;
  const isLobby = id === 'ch-2';
  return {
    id,
    name: node.name,
    topic: isLobby ? 'Kommt rein, [b]heute 20 Uhr[/b] Runde drei' : '',
    description:
      isAsked && isLobby
        ? 'Hier treffen sich alle.\n\n[b]Regeln[/b]\n[list][*]Freundlich bleiben[*]Musik nur im Musikkanal[/list]\nMehr auf [url=https://example.org]unserer Seite[/url].'
        : '',
    codec: 'Opus Voice (Qualität 6)',
    properties: isLobby ? ['Standard', 'Permanent', 'Verschlüsselt'] : ['Temporär'],
    currentClients: 4,
    maxClients: isLobby ? 10 : 'unlimited',
    moderated: false,
  };
}

const traffic = (at: number, share: number) => ({
  packetsReceived: Math.round(at * 48 * share),
  packetsSent: Math.round(at * 51 * share),
  bytesReceived: Math.round((2_400_000 + at * 5300) * share),
  bytesSent: Math.round((910_000 + at * 6100) * share),
  bandwidthReceivedLastSecond: Math.round(5300 * share + 400 * Math.sin(at)),
  bandwidthSentLastSecond: Math.round(6100 * share + 300 * Math.cos(at)),
  bandwidthReceivedLastMinute: 5200 * share,
  bandwidthSentLastMinute: 6000 * share,
});
const pingAt = (at: number) => Math.round(31 + 8 * Math.sin(at / 2) + (at % 7 === 0 ? 40 : 0));

export const serverConnectionInfo = (at: number): ServerConnectionInfo => ({
  ...traffic(at, 1),
  name: 'Harbour Lights',
  version: '3.2.1 [Build: 1766000000]',
  platform: 'Linux',
  license: 'NPG',
  uptime: '12 Tage 4 Stunden 17 Minuten 5 Sekunden',
  address: 'harbour.example:9987',
  pingMs: pingAt(at),
  packetLossPercent: at % 5 === 0 ? 1.4 : 0.2,
  filetransferBandwidthReceived: 0,
  filetransferBandwidthSent: 0,
  filetransferBytesReceived: 48_300_000,
  filetransferBytesSent: 0,
});

export function clientConnectionInfo(clientId: number, at: number): ClientConnectionInfo {
  const of = (share: number): Traffic => ({
    ...traffic(at, share),
    packetLossTotalPercent: at % 5 === 0 ? 1.4 : 0.2,
    packetLossIncomingPercent: 0.2,
    packetLossOutgoingPercent: 0,
  });
  return {
    clientId,
    nickname: 'Jonas Weidenfeller',
    connectedTimeMs: 8_040_000 + at * 1000,
    idleTimeMs: (at % 40) * 1000,
    pingMs: pingAt(at),
    pingDeviationMs: 3,
    address: '198.51.100.7:51331',
    total: of(1),
    speech: of(0.8),
    keepalive: of(0.05),
    control: of(0.15),
    filetransferBandwidthReceived: -1,
    filetransferBandwidthSent: -1,
    monthBytesDownloaded: 1_200_000_000,
    monthBytesUploaded: 0,
    downloadQuota: 'unlimited',
    uploadQuota: 5_000_000_000,
  };
}

export const voiceState: VoiceState = {
  muted: false,
  deafened: false,
  talking: false,
  voiceActivation: true,
  pushToTalk: false,
  pttHeld: false,
  micElsewhereActive: false,
  opensWithSound: false,
  keysEverywhere: true,
  desktopShortcuts: null,
  desktopShortcutsRefused: false,
  isGnome: false,
  whisperHeld: false,
  whisperReaches: null,
  nativeVoice: true,
  inputDeviceId: 'default',
  outputDeviceId: 'default',
  masterVolume: 80,
  activationThreshold: 50,
  whisperTarget: null,
  whisperLists: [],
  strangers: [],
  audioErrorWords: '',
  audioErrorKind: '',
};

export const audioPreferences: AudioPreferences = {
  inputDeviceId: 'default',
  outputDeviceId: 'default',
  inputDeviceName: '',
  outputDeviceName: '',
  captureBackend: 'wasapi',
  playbackBackend: 'wasapi',
  masterVolume: 80,
  microphoneVolume: 100,
  playbackBoost: 100,
  voiceActivation: true,
  pushToTalk: false,
  activationThreshold: 50,
  rnnoise: false,
  noiseSuppressionStrength: 0,
  autoGain: false,
  echoCancellation: false,
  voiceActivationMode: 'volume-gate',
};

export const viewPreferences: ViewPreferences = {
  showToolbar: true,
  showServerTabs: true,
  showStatusBar: true,
  showMasterVolume: true,
  showHostBanner: true,
  showInfoPanel: true,
  showSeasonalEffects: true,
  channelTreePoppedOut: false,
};

export const identities: Identity[] = [
  {
    id: 'i1',
    name: 'Standard',
    securityLevel: 9,
    uniqueId: 'kq9Zr0cP1tT4u2mN7wQbF5xE3yA=',
    isDefault: true,
    hasPrivateKey: true,
  },
  {
    id: 'i2',
    name: 'Turniere',
    securityLevel: 23,
    uniqueId: 'p0LmZx8vB2nQ6rT1sW4yU7iO9kE=',
    hasPrivateKey: true,
  },
];

export const bookmarks: Bookmark[] = [
  { id: 'b1', label: 'Harbour Lights', address: 'harbour.example', nickname: 'Mira', autoConnect: true },
  { id: 'b2', label: 'Donnerstagsrunde', address: 'runde.example:9988', defaultChannel: 'Spiele/Schach' },
];

// The data for the form that edits a channel. The description and the needed powers of channel "ch-7" are
// missing, to show how the form handles that.
export const channelDetails = (channelId: string): ChannelDetails => ({
  channelId,
  name: 'Vortrag',
  passwordSet: true,
  topic: 'Jeden Dienstag um acht',
  description:
    channelId === 'ch-7'
      ? null
      : '[center][size=20][b]Vorträge[/b][/size][/center]\n[hr][color=black]Wer etwas erzählen will,[/color] [color=yellow]meldet sich bei[/color] [i]Rasmus[/i].\n\n[quote]Bitte pünktlich.[/quote]Alle Termine: https://example.org/termine',
  phoneticName: '',
  iconId: 0,
  channelType: 'permanent',
  isDefault: false,
  orderAfterChannelId: 'ch-4',
  siblings: [
    { channelId: 'ch-2', name: 'Lobby' },
    { channelId: 'ch-4', name: 'Spiele' },
    { channelId: 'ch-8', name: 'Werkstatt' },
  ],
  neededTalkPower: 50,
  codec: 4,
  codecQuality: 8,
  encrypted: true,
  deleteDelay: 60,
  maxClients: 40,
  maxFamilyClients: 'inherited',
  neededPowers:
    channelId === 'ch-7'
      ? null
      : {
          join: 10,
          view: 0,
          subscribe: 0,
          descriptionView: 0,
          modify: 75,
          delete: 75,
          browse: 10,
          upload: 25,
          download: 10,
          rename: 50,
          directoryCreate: 50,
        },
});

export const serverForm = (name: string): ServerForm => ({
  virtualserver_name: name,
  virtualserver_password: '',
  virtualserver_flag_password: true,
  virtualserver_unique_identifier: 'harbour=',
  virtualserver_welcomemessage: 'Willkommen am [b]Hafen[/b]!',
  virtualserver_hostmessage: 'Am Sonntag ist der Server von 3 bis 4 Uhr aus.',
  virtualserver_hostmessage_mode: 1,
  virtualserver_hostbanner_gfx_url: 'https://example.org/banner.png',
  virtualserver_hostbanner_url: 'https://example.org',
  virtualserver_hostbanner_gfx_interval: 0,
  virtualserver_hostbanner_mode: 2,
  virtualserver_hostbutton_tooltip: '',
  virtualserver_hostbutton_url: '',
  virtualserver_hostbutton_gfx_url: '',
  virtualserver_name_phonetic: '',
  virtualserver_maxclients: 128,
  virtualserver_reserved_slots: 2,
  virtualserver_icon_id: 0,
  virtualserver_max_upload_total_bandwidth: -1,
  virtualserver_upload_quota: -1,
  virtualserver_max_download_total_bandwidth: 5_000_000,
  virtualserver_download_quota: -1,
  virtualserver_antiflood_points_tick_reduce: 5,
  virtualserver_antiflood_points_needed_command_block: 150,
  virtualserver_antiflood_points_needed_ip_block: 250,
  virtualserver_needed_identity_security_level: 8,
  virtualserver_codec_encryption_mode: 0,
  virtualserver_default_server_group: 7,
  virtualserver_default_channel_group: 9,
  virtualserver_default_channel_admin_group: 6,
  virtualserver_complain_autoban_count: 5,
  virtualserver_complain_autoban_time: 1200,
  virtualserver_complain_remove_time: 3600,
  virtualserver_min_clients_in_channel_before_forced_silence: 100,
  virtualserver_channel_temp_delete_delay_default: 0,
  virtualserver_priority_speaker_dimm_modificator: -18,
  virtualserver_weblist_enabled: false,
  virtualserver_log_client: true,
  virtualserver_log_channel: true,
  virtualserver_log_server: true,
  virtualserver_log_query: false,
  virtualserver_log_permissions: true,
  virtualserver_log_filetransfer: false,
});

export const themes = [
  { id: 'theme-abendrot', name: 'Abendrot', author: 'Mira', version: '1.2' },
  { id: 'theme-papier', name: 'Papier', colorScheme: 'light' as const },
];

export const catalog = [
  { type: 'theme' as const, name: 'Nordlicht', sizeBytes: 48_000 },
  { type: 'soundpack' as const, name: 'Werkstatt', sizeBytes: 3_400_000 },
  { type: 'plugin' as const, name: 'Soundboard', sizeBytes: 260_000 },
  { type: 'plugin' as const, name: 'Kompass', sizeBytes: 90_000 },
].map((item, i) => ({ ...item, catalogId: String(i), downloadUrl: `https://example.org/${i}` }));

export const news = [
  { id: 'update', text: 'Talvori KQ 4.4.0 ist verfügbar.', action: 'open-updater' as const },
  {
    id: '1',
    text: 'Sommertreffen in Husum: Die Anmeldung ist offen, es gibt noch zwölf Plätze und ein Boot.',
    action: 'open-external' as const,
    url: 'https://example.org/treffen',
  },
  { id: '2', text: 'Am Sonntag ab 8 Uhr ist das Forum für eine Stunde nicht da.', action: 'none' as const },
];

export const publicServers = Array.from({ length: 60 }, (_, i) => ({
  name: `${['Harbour Lights', 'Donnerstagsrunde', 'Werkstattfunk', 'Kap der guten Laune'][i % 4]} ${i + 1}`,
  host: `voice${i + 1}.example.org`,
  port: 9987,
  currentClients: (i * 37) % 90,
  maxClients: 128,
}));
