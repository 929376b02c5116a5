import '../src/features/plugins/channels';
import type { Plugin } from '../src/features/plugins/channels';
import type { Answers, PlayedBackend } from './played';

const base = { version: '1.0', permissions: [], enabled: false, running: false, canOpenUi: false };
const running = { enabled: true, running: true };

const first: Plugin[] = [
  {
    ...base,
    ...running,
    id: 'soundboard',
    name: 'Soundboard',
    version: '2.1.0',
    description: 'Klänge auf Tasten, für alle im Kanal.',
    permissions: ['voice.sound', 'events.talk'],
    canOpenUi: true,
    catalogId: '2',
  },
  {
    ...base,
    id: 'team',
    name: 'Team',
    description: 'Zeigt, wer spricht, und bringt dich in den Kanal deiner Mannschaft.',
    permissions: ['connection.read', 'connection.move', 'connection.nickname', 'voice.whisper', 'radio.tune'],
    newPermissions: [
      'connection.read',
      'connection.move',
      'connection.nickname',
      'voice.whisper',
      'radio.tune',
    ],
  },
  {
    ...base,
    id: 'long',
    name: 'Räumlicher Klang für Segelregatten, Flugsimulatoren und sehr große Brettspiele mit Überlänge im Namen',
    version: '0.0.1-beta.20260301',
    description:
      'Hört dem Spiel zu und stellt alle dorthin, wo ihre Figuren stehen. Wer weit weg ist, wird leiser, wer unter Deck ist, klingt dumpf.',
    enabled: true,
    permissions: ['voice.spatial', 'connection.read'],
    newPermissions: ['voice.spatial'],
  },
  {
    ...base,
    id: 'broken',
    name: 'Wetter',
    enabled: true,
    error: "Cannot read properties of undefined (reading 'temperature') (plugin/dist/forecast.js:127:31)",
  },
  {
    ...base,
    id: 'half',
    name: 'halb-fertig',
    version: '',
    unreadable: true,
    error: 'manifest.json nicht lesbar: parse error at line 4, column 3',
    errorWords: {
      key: 'failure.pluginManifest',
      values: { reason: 'parse error at line 4, column 3' },
    },
  },
  { ...base, ...running, id: 'slow', name: 'Würfel', starting: true },
  { ...base, id: 'ending', name: 'Zeitansage', running: true },
];

export function playPlugins(isEmpty: boolean, emit: PlayedBackend['emit']): Answers {
  const more = Array.from({ length: 14 }, (_, i) => ({
    ...base,
    newPermissions: [],
    id: `p${i}`,
    name: `Beispiel ${i + 1}`,
  }));
  let plugins = isEmpty ? [] : [...first, ...more];
  const change = (id: string, part: Partial<Plugin>) => {
    plugins = plugins.map((each) => (each.id === id ? { ...each, ...part } : each));
    emit('plugins:on-changed', plugins);
    return plugins;
  };
  return {
    'plugins:list': () => plugins,
    'plugins:has-update': () => true,
    'plugins:enable': ({ id }) => change(id, { ...running, newPermissions: undefined }),
    'plugins:uninstall': ({ id }) => {
      plugins = plugins.filter((each) => each.id !== id);
      return change(id, {});
    },
    'plugins:disable': ({ id }) => change(id, { enabled: false, running: false, error: undefined }),
  };
}
