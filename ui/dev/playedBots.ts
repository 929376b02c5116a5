import '../src/features/bots/channels';
import type { BotState, Song } from '../src/features/bots/channels';
import type { Answers } from './played';

const titles = [
  'Regen über dem Hafen',
  'Zwei Türen',
  'Nachtzug',
  'Die lange Fassung mit allen Strophen, dem Chor am Ende und noch einem Nachspiel für die, die geblieben sind',
  'Harbour',
  'مطر على الميناء',
];
const song = (id: number): Song => ({
  id,
  title: titles[id % titles.length]!,
  description: '',
  url: `https://tunes.example/${id}`,
  duration: 95_000 + (id % 7) * 31_000,
});

// A mock music bot with what the player window needs.
export function playBots(isEmpty: boolean): Answers {
  let playlist = isEmpty ? [] : Array.from({ length: 24 }, (_, i) => song(i + 1));
  let playlists = isEmpty
    ? []
    : ['', 'Donnerstags', 'Ruhiges zum Arbeiten'].map((title, i) => ({
        id: i + 1,
        title,
        ownerName: ['Mira', 'Jonas Weidenfeller', 'Mira'][i]!,
        botDatabaseId: i ? 0 : 70,
      }));
  let [index, at] = [41_000, Date.now()];
  let state = { playerState: isEmpty ? 4 : 2, volume: 80, current: isEmpty ? 0 : 2 };
  let settings = {
    name: 'Jukebox',
    channelCommander: false,
    prioritySpeaker: false,
    notifySongChange: true,
    replayMode: 1,
    maxPlaylistSize: 0,
    deletePlayed: false,
  };
  const values: Record<string, number> = { i_playlist_needed_song_add_power: 25, i_playlist_other: 3 };
  const place = () => index + (state.playerState === 2 ? Date.now() - at : 0);
  const go = (part: Partial<typeof state>, to = place()) => {
    [index, at] = [to, Date.now()];
    state = { ...state, ...part };
    return bot();
  };
  const bot = (): BotState => {
    const current = playlist.find(({ id }) => id === state.current);
    return {
      id: 'u-10',
      name: settings.name,
      status: 'Wiedergabe',
      playerState: state.playerState,
      volume: state.volume,
      clientId: 10,
      botDatabaseId: 70,
      playlistId: 1,
      replayIndex: place(),
      bufferedIndex: 0,
      maxIndex: current?.duration ?? 0,
      seekable: true,
      playlist,
      ...(current && {
        currentTrack: current.title,
        currentTrackId: current.id,
        currentTrackUrl: current.url,
      }),
    };
  };
  const step = (by: number) => {
    const now = playlist.findIndex(({ id }) => id === state.current);
    return playlist.at((now + by) % playlist.length)?.id ?? 0;
  };
  return {
    'connection:load-bot-info': bot,
    'connection:get-bot-info': bot,
    'bot:player-action': ({ action }) =>
      action === 'next' || action === 'previous'
        ? go({ current: step(action === 'next' ? 1 : -1) }, 0)
        : go({ playerState: { play: 2, pause: 3, stop: 4 }[action] }, action === 'stop' ? 0 : place()),
    'bot:seek': ({ position }) => go({}, position),
    'bot:set-volume': ({ volume }) => go({ volume }),
    'bot:select-track': ({ trackId }) => go({ current: trackId, playerState: 2 }, 0),
    'bot:remove-song': ({ trackId }) => {
      playlist = playlist.filter(({ id }) => id !== trackId);
      return bot();
    },
    'bot:add-song': ({ url }) => {
      playlist = [...playlist, { ...song(playlist.length + 100), title: url, url }];
      return null;
    },
    'bot:get-settings': () => settings,
    'bot:edit-settings': (part) => ((settings = { ...settings, ...part }), null),
    'bot:playlist-list': () => playlists,
    'bot:playlist-info': () => ({ playlist_description: 'Für den Abend' }),
    'bot:playlist-create': () => {
      const id = playlists.length + 1;
      playlists = [...playlists, { id, title: '', ownerName: 'Mira', botDatabaseId: 0 }];
      return id;
    },
    'bot:playlist-edit': ({ playlistId, title }) => {
      playlists = playlists.map((each) => (each.id === playlistId && title ? { ...each, title } : each));
      return null;
    },
    'bot:playlist-delete': ({ playlistId }) => {
      playlists = playlists.filter(({ id }) => id !== playlistId);
      return null;
    },
    'bot:playlist-permissions': () => ({ general: values, client: { i_playlist_song_add_power: 75 } }),
    'bot:playlist-permission-clients': () => [2],
  };
}
