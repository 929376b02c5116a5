import type { OnServer } from '../../backend/channels';

export interface Song {
  id: number;
  title: string;
  description: string;
  url: string;
  duration: number; // milliseconds; 0 = unknown
  thumbnailUrl?: string;
}

export interface BotState {
  id: string;
  name: string;
  status: string; // `playerState` in German words
  playerState: number; // 0 = sleeping, 1 = loading, 2 = playing, 3 = paused, 4 = stopped
  volume: number; // percent
  clientId: number;
  botDatabaseId: number;
  playlistId: number; // 0 = none
  replayIndex: number; // position in the song, in ms; `bufferedIndex` and `maxIndex` are in ms, too
  bufferedIndex: number;
  maxIndex: number; // the length of the song; 0 = unknown, or there is no song
  seekable: boolean;
  playlist: Song[];
  playlistVersion?: string;
  currentTrack?: string;
  currentTrackId?: number;
  currentTrackUrl?: string;
  thumbnailUrl?: string;
}

// The state of a bot. `playlist` is missing if the page already has the current `playlistVersion`.
export type BotNews = Omit<BotState, 'playlist'> & { playlist?: Song[] };

export interface BotSettings {
  name: string;
  channelCommander: boolean;
  prioritySpeaker: boolean;
  notifySongChange: boolean;
  replayMode: number; // 0 = all songs once, 1 = all songs in a loop, 2 = random order, 3 = one song in a loop
  maxPlaylistSize: number; // 0 = no limit
  deletePlayed: boolean;
}

export interface Playlist {
  id: number;
  title: string;
  ownerName: string;
  botDatabaseId: number;
}

type Values = Record<string, number>; // the values of permissions, by the permission's name
type OfBot<T = object> = OnServer<{ botId: string; playlistVersion?: string } & T>;
type OfPlaylist<T = object> = OnServer<{ playlistId: number } & T>;

declare module '../../backend/channels' {
  interface Requests {
    'bot:create': [OnServer<{ channelId: string }>, null];
    'bot:delete': [OfBot, null];
    'bot:rename': [OfBot<{ name: string }>, null];

    // Returns the bot's state as the backend knows it, without a request to the server. null = the bot does
    // not exist.
    'connection:get-bot-info': [OfBot, BotNews | null];
    // Requests the bot's state from the server. After that, the server reports each change to the backend.
    'connection:load-bot-info': [OfBot, BotNews | null];
    'bot:player-action': [OfBot<{ action: 'stop' | 'play' | 'pause' | 'next' | 'previous' }>, BotNews | null];
    'bot:seek': [OfBot<{ position: number }>, BotNews | null];
    'bot:set-volume': [OfBot<{ volume: number }>, BotNews | null];
    'bot:select-track': [OfBot<{ trackId: number }>, BotNews | null];

    'bot:add-song': [OfBot<{ url: string }>, null];
    'bot:add-file-song': [OfBot<{ channelId: string; path: string; name: string }>, null];
    'bot:remove-song': [OfBot<{ trackId: number }>, BotNews | null];

    'bot:get-settings': [OfBot, BotSettings];
    'bot:edit-settings': [OfBot<Partial<BotSettings>>, null];

    'bot:playlist-list': [OnServer, Playlist[]];
    'bot:playlist-info': [OfPlaylist, Record<string, string>];
    'bot:playlist-create': [OnServer, number];
    'bot:playlist-edit': [OfPlaylist<{ title?: string; description?: string }>, null];
    'bot:playlist-delete': [OfPlaylist, null];
    'bot:playlist-permissions': [
      OfPlaylist<{ clientDatabaseId?: number }>,
      { general: Values; client?: Values },
    ];
    'bot:playlist-permission-clients': [OfPlaylist, number[]];
    // Sets a permission of a playlist. `value: null` removes it.
    'bot:playlist-set-permission': [
      OfPlaylist<{ clientDatabaseId?: number; permission: string; value: number | null }>,
      null,
    ];
  }
}
