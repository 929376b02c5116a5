import type { ViewPreferences } from '../src/backend/app';
import type { Bookmark } from '../src/backend/bookmarks';
import type { ServerInfo } from '../src/backend/connection';
import type { Identity } from '../src/backend/identity';
import type { ChannelFlag, ChannelNode, ClientFlag, ClientNode, ServerNode } from '../src/backend/tree';
import type { AudioPreferences, VoiceState } from '../src/backend/voice';

// Made-up servers and people for the dev server and the tests.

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

export const smallServer = (): ServerNode[] => [
  server('Harbour Lights', [
    channel(1, 'Willkommen', [], ['spacer', 'align-center']),
    channel(
      2,
      'Lobby',
      [
        client(1, 2, 'Mira', ['self', 'can-talk']),
        client(2, 2, 'Jonas Weidenfeller', ['can-talk', 'talking']),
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
    channel(8, 'Ruhige Ecke', [], ['full']),
  ]),
];

export function bigServer(people: number, channels: number): ServerNode[] {
  const rooms = Array.from({ length: channels }, (_, i) => channel(i + 1, `Room ${i + 1}`));
  for (let i = 0; i < people; i++) {
    const room = rooms[i % channels]!;
    room.children.push(
      client(i + 1, Number(room.meta.cid), `Person ${i + 1}`, i === 0 ? ['self', 'can-talk'] : ['can-talk']),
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

export const voiceState: VoiceState = {
  muted: false,
  deafened: false,
  talking: false,
  voiceActivation: true,
  pushToTalk: false,
  pttHeld: false,
  micElsewhereActive: false,
  keysEverywhere: true,
  whisperHeld: false,
  nativeVoice: true,
  inputDeviceId: 'default',
  outputDeviceId: 'default',
  activationThreshold: 50,
  whisperTarget: null,
  audioError: '',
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
