import type { Bookmark } from '../src/backend/bookmarks';
import type { Door, EventRecord } from '../src/backend/backend';
import type { ChatMessage } from '../src/backend/chat';
import type { ConnectionSummary } from '../src/backend/connection';
import type { ActiveTheme } from '../src/backend/theme';
import type { ServerNode } from '../src/backend/tree';
import type { UpdateStatus } from '../src/features/updates/channels';
import type { Answers, PlayedBackend } from './played';
import { playBots } from './playedBots';
import { playFiles } from './playedFiles';
import { playForum } from './playedForum';
import { playMedia } from './playedMedia';
import { playPlugins } from './playedPlugins';
import { playAdministration } from './administration';
import { playPermissions } from './playedPermissions';
import * as world from './world';

const logLines = Array.from(
  { length: 40 },
  (_, i) => `[2026-03-01 14:02:${10 + i}.117] [INFO] [audio] output Speakers @ 48000 Hz × 2`,
).join('\n');

export interface Script {
  label?: string;
  language?: string;
  connected?: boolean;
  isEmpty?: boolean; // a server that has just been set up, without any bans, complaints or logs
  tree?: ServerNode[];
  groups?: number; // how many groups the server has
}

export function playBackend({
  label = 'main',
  language = 'de',
  connected = true,
  isEmpty = false,
  tree = world.smallServer(),
  groups = 5,
}: Script = {}): PlayedBackend {
  const listeners = new Set<(event: EventRecord) => void>();
  const emit: PlayedBackend['emit'] = (event, value) =>
    listeners.forEach((listener) => listener(structuredClone({ channel: event, args: [value] })));

  const name = tree[0]!.name;
  const summary = (id: string, label: string): ConnectionSummary => ({
    id,
    label,
    address: 'harbour.example',
    state: 'connected',
    wasThere: true,
    away: false,
    awayMessage: '',
  });
  let connections = connected ? [summary('c1', name), summary('c2', 'Donnerstagsrunde')] : [];
  let login: Omit<Bookmark, 'id' | 'label'> | null = null;
  let activeTheme: ActiveTheme = { id: '', css: '', persisted: false };
  let active: string | null = connected ? 'c1' : null;
  let soundPack = 'speech';
  let voice = world.voiceState;
  let audio = world.audioPreferences;
  let view = world.viewPreferences;
  let bookmarks = world.bookmarks;
  let identities = world.identities;
  let autostart = { supported: true, enabled: false, startHidden: false };
  let level: ReturnType<typeof setInterval> | undefined;
  let asked = 0;
  const ok = () => ({ ok: true });
  const snapshot = () => ({ activeConnectionId: active, connections, microphone: voice });
  const setVoice = (part: Partial<typeof voice>) => {
    voice = { ...voice, ...part };
    emit('voice:on-state-changed', voice);
    return voice;
  };
  const say = (text: string, channelId: string, author: string, own: boolean, timestamp = Date.now()) =>
    emit('chat:on-message', message(text, channelId, author, own, timestamp));

  const answers: Answers = {
    ...playPermissions(isEmpty ? 0 : groups, emit),
    ...playFiles(emit),
    ...playForum(isEmpty, emit),
    ...playBots(isEmpty),
    ...playPlugins(isEmpty, emit),
    ...playMedia(),
    ...playAdministration(isEmpty),
    'app:sync-application-language': (payload) => ({ ok: true, language: payload.language ?? language }),
    'app:get-view-preferences': () => view,
    'app:patch-view-preferences': (part) => {
      view = { ...view, ...part };
      emit('app:on-view-preferences-changed', view);
      return view;
    },
    'app:get-channel-tree-popout-state': () => ({ open: false }),
    'app:get-poke-received-list': () => [
      {
        connectionId: 'c1',
        invokerId: 2,
        invokerName: 'Jonas Weidenfeller',
        message: 'Kommst du rüber?',
        serverName: name,
        timestamp: Date.now() - 60_000,
      },
    ],
    'soundpack:get-active': () => ({ id: soundPack }),
    'soundpack:set-active': ({ id }) => {
      emit('soundpack:on-active-changed', { id: (soundPack = id) });
      return { id };
    },
    'soundpack:list-imported': () => [
      { id: 'imported-harbour', name: 'Hafenklänge', author: 'Jonas Weidenfeller', files: {} },
    ],
    'app:get-autostart': () => autostart,
    'app:set-autostart': (part) => (autostart = { ...autostart, ...part }),
    'app:get-about-info': () => ({
      productName: 'Talvori KQ',
      version: '4.3.4',
      protocolVersion: '1',
      buildTimestamp: 1_766_000_000_000,
      buildType: 'release',
      channel: 'beta',
      webviewVersion: '102.0.5005.177',
      os: 'Debian GNU/Linux 12 (Build 6.1.0)',
      arch: 'x86_64',
      packages: { libopus: ['1.3.1'], Qt: ['6.4.2'] },
    }),
    'activity:get-settings': () => ({ share: true, games: true, music: true }),
    'activity:get-current': () => ({
      kind: 'music',
      name: 'Nightdrive',
      detail: 'The Lanterns – The Long Way Home to the Harbour',
    }),
    'app:get-status-bar-display-preferences': () => ({
      nickname: true,
      identity: false,
      ping: false,
      connectionQuality: true,
      serverAddress: false,
    }),
    'app:refresh-status-news': () => (isEmpty ? [] : world.news),
    'app:list-services': () => [
      'forum',
      'serverList',
      'updates',
      'catalog',
      'reports',
      'nicknames',
      'videos',
    ],
    'weblist:list-servers': () => ({ ok: !isEmpty, servers: isEmpty ? [] : world.publicServers }),
    'app:can-send-reports': () => true,
    'app:list-client-logs': () => ({
      dir: '/home/mira/logs',
      files: [{ name: 'client-2026-03-01.log', size: 2100, modified: 1_772_370_000_000, current: true }],
    }),
    'app:read-client-log': () => ({ text: logLines, truncated: false }),
    'app:preview-problem-report-logs': () => ({
      files: [{ name: 'client-2026-03-01.log', content: logLines }],
    }),
    'updater:refresh': () => {
      const status: UpdateStatus = {
        phase: 'available',
        currentVersion: '4.3.4',
        currentTimestamp: 1_766_000_000_000,
        latestVersion: '4.4.0',
        latestTimestamp: 1_772_000_000_000,
        channel: 'beta',
        canUpdate: true,
      };
      emit('updater:on-status', status);
      return status;
    },
    'updater:install': () => new Promise(() => {}),
    'app:get-changelog': () =>
      '\uFEFF4.3.4:\r\n+ Der Kanalbaum merkt sich, was zugeklappt ist\r\n- Mikrofonpegel sprang beim Gerätewechsel\r\n* Einstellungen öffnen schneller\r\n\r\n4.3.3:\r\n! Sicherheitsstufe neuer Identitäten ist jetzt 9\r\n',
    'connection:list': snapshot,
    'connection:set-active': ({ connectionId }) => {
      active = connectionId;
      return snapshot();
    },
    'connection:get-tree': ({ connectionId }) =>
      connectionId === 'c2'
        ? [
            world.server('Donnerstagsrunde', [
              world.channel(1, 'Küche', [world.client(1, 1, 'Mira', ['self'])], ['own-channel']),
            ]),
          ]
        : tree,
    'connection:get-server-info': () => world.serverInfo(name),
    'connection:get-user-info': ({ userId }) => world.userInfo(tree, userId),
    'connection:refresh-user-info': ({ userId }) => world.userInfo(tree, userId, true),
    'connection:get-channel-info': ({ channelId }) => world.channelInfo(tree, channelId),
    'connection:refresh-channel-info': ({ channelId }) => world.channelInfo(tree, channelId, true),
    'connection:get-server-connection-info': () => world.serverConnectionInfo((asked += 1)),
    'connection:get-client-connection-info': ({ clientId }) =>
      world.clientConnectionInfo(clientId, (asked += 1)),
    'connection:set-away': ({ away, message = '', alltabs = false }) => {
      connections = connections.map((each) =>
        alltabs || each.id === active ? { ...each, away, awayMessage: message } : each,
      );
      emit('connection:on-connections-changed', snapshot());
      setVoice({ muted: away, deafened: away });
      return null;
    },
    'connection:get-login': () => login,
    'connection:connect': async ({ label, newTab, ...entered }) => {
      const { address } = entered;
      login = { nickname: '', password: '', defaultChannel: '', ...entered };
      const id = newTab || !active ? `c${connections.length + 1}` : active;
      const tab = {
        ...summary(id, label || address),
        address,
        state: 'connecting',
        wasThere: false,
      } as const;
      connections = [...connections.filter((each) => each.id !== id), tab];
      active = id;
      emit('connection:on-connections-changed', snapshot());
      await new Promise((resolve) => setTimeout(resolve, 600));
      if (address.includes('wrong')) {
        const words = { key: 'failure.addressUnknown', values: { address } } as const;
        connections = connections.map((each) => (each.id === id ? { ...each, state: 'error' } : each));
        emit('connection:on-state-changed', { connectionId: id, state: 'error', words });
        throw Object.assign(new Error(), { words, kind: '' });
      }
      connections = connections.map((each) =>
        each.id === id ? { ...each, state: 'connected', wasThere: true } : each,
      );
      emit('connection:on-state-changed', { connectionId: id, state: 'connected' });
      emit('connection:on-tree-changed', { connectionId: id, tree });
      return 'connected';
    },
    'connection:disconnect': ({ connectionId }) => {
      connections = connections.filter(({ id }) => id !== (connectionId ?? active));
      active = connections[0]?.id ?? null;
      emit('connection:on-connections-changed', snapshot());
      return 'disconnected';
    },
    'connection:get-channel-edit-details': ({ channelId }) => world.channelDetails(channelId),
    'connection:get-editable-server-properties': () => world.serverForm(name),
    'chat:send-message': ({ channelId, text }) => (say(text, channelId, 'Mira', true), null),
    'chat:get-messages': () => [],
    'chat:get-link-preview': ({ url }) => ({
      url,
      title: 'Spielplan 2026, dritte Runde',
      description: 'Alle Paarungen, Zeiten und Räume. Änderungen stehen bis Freitagabend hier.',
      image: '',
      siteName: 'Donnerstagsrunde',
    }),
    'soundpack:list-available': () => world.catalog,
    'theme:get-active': () => activeTheme,
    'theme:list': () => world.themes,
    'theme:set-active': ({ id }) => {
      activeTheme = { ...activeTheme, id };
      emit('theme:on-active-changed', activeTheme);
      return { ok: true, id };
    },
    'voice:is-recording': () => ({
      recording: false,
      seconds: 0,
      mostSeconds: 1800,
      waiting: false,
      inMemoryOnly: false,
      whyInMemory: '',
    }),
    'voice:get-state': () => voice,
    'voice:set-muted': (muted) => setVoice({ muted, deafened: muted && voice.deafened }),
    'voice:press-sound-key': ({ action }) => {
      const { muted, deafened } = voice;
      if (action === 'sound-toggle') setVoice({ deafened: !deafened, muted: !deafened });
      else if (action === 'microphone-mute' || (action === 'microphone-toggle' && !muted))
        setVoice({ muted: true });
      else setVoice({ muted: false, deafened: false });
      return null;
    },
    'voice:set-deafened': (deafened) => setVoice({ deafened, muted: deafened }),
    'voice:get-devices': () => ({
      inputs: ['Headset Mikrofon (USB)', 'Webcam'].map((each, i) => ({
        id: `ma-${each}`,
        name: each,
        driver: 'wasapi',
        isDefault: i === 0,
      })),
      outputs: ['Headset (USB)', 'Lautsprecher'].map((each, i) => ({
        id: `ma-${each}`,
        name: each,
        driver: 'wasapi',
        isDefault: i === 0,
      })),
    }),
    'voice:set-input-device': ({ id }) => setVoice({ inputDeviceId: id }),
    'voice:set-output-device': ({ id }) => setVoice({ outputDeviceId: id }),
    'voice:get-persisted-audio-preferences': () => audio,
    'voice:set-master-volume': (masterVolume) => ((audio = { ...audio, masterVolume }), null),
    'voice:start-mic-level-test': () => {
      let at = 0;
      clearInterval(level);
      level = setInterval(() => emit('voice:on-mic-level', { level: 45 + 35 * Math.sin((at += 0.3)) }), 40);
      return null;
    },
    'voice:stop-mic-level-test': () => (clearInterval(level), null),
    'voice:get-spatial-state': () => ({ enabled: false, pluginLocked: false, clients: [] }),
    'voice:set-spatial-state': ({ clients = [], enabled = true }) => ({
      enabled,
      source: 'none',
      pluginLocked: false,
      listener: { x: 0, y: 0, z: 0, yawDeg: 0 },
      clients: clients.map(({ clientId, nickname = null, uiX = 0, uiZ = 0 }) => ({
        clientId,
        nickname,
        uiX,
        uiZ,
      })),
    }),
    'identity:list': () => identities,
    'identity:get-active': () => identities[0]!,
    'identity:create': ({ name }) => {
      const made = { id: `i${Date.now()}`, name, securityLevel: 8, hasPrivateKey: true };
      identities = [...identities, made];
      return made;
    },
    'bookmarks:list': () => bookmarks,
    'bookmarks:save': (bookmark) =>
      (bookmarks = [...bookmarks.filter(({ id }) => id !== bookmark.id), bookmark]),
    'bookmarks:delete': ({ id }) => (bookmarks = bookmarks.filter((each) => each.id !== id)),
  };

  const calls: PlayedBackend['calls'] = [];
  const door: Door = {
    label,
    named: Promise.resolve(''),
    popouts: '/popout.html',
    lastAccent: async () => '',
    drawn() {},
    closeBy() {},
    async ipc(channel, payload) {
      calls.push({ channel, payload });
      const answer = (answers as Record<string, ((payload: unknown) => unknown) | undefined>)[channel];
      if (answer) return structuredClone(await answer(payload));
      return channel.startsWith('app:open-') ? ok() : null;
    },
    on: (listener) => (listeners.add(listener), () => listeners.delete(listener)),
    shell: async (command, args) => void calls.push({ channel: command, payload: args }),
  };
  return { door, calls, answers, emit };
}

let messages = 0;
export const message = (
  text: string,
  channelId: string,
  author: string,
  own: boolean,
  timestamp: number,
): ChatMessage => ({
  id: `m-${++messages}`,
  channelId,
  timestamp,
  author,
  text,
  connectionId: 'c1',
  authorUid: own ? 'uid/1=' : 'uid/2=',
  authorClid: own ? 1 : 2,
  targetMode: 2,
  own,
});
