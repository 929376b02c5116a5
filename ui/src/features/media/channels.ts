import type { Words } from '../../texts';

export type Video = 'screen' | 'camera';

// What the user can show: a screen or a window.
export interface Source {
  id: string;
  label: string;
  kind: 'screen' | 'window';
  thumbnail?: string;
  icon?: string;
}

// What somebody in the channel shows.
export interface Broadcast {
  clientId: number;
  broadcastId: number;
  type: 0 | 1; // a camera, a screen
  nickname?: string;
  uniqueId?: string;
}

export interface Viewer {
  clientId: number;
  nickname: string;
}

// What the pages of those who watch a video together tell each other.
export interface WatchMessage {
  type: 'control' | 'update-status' | 'player-closed'; // the last one ends it for all
  payload: {
    videoUrl?: string;
    followingId?: number; // who leads
    followingUniqueId?: string;
    status?: { status: 'playing' | 'paused'; time?: number };
    guestControl?: boolean;
  };
}

export interface FoundVideo {
  videoId: string;
  title: string;
  channel: string;
  duration: string;
  views: string;
  published: string;
}

// With "{video}" in the place of its id.
export interface VideoPlaces {
  player: string; // for a frame
  page: string;
}

export type CaptureEnd = 'source-closed' | 'failed' | 'stalled' | 'disconnected' | 'window-closed';

type Reference = { broadcastId: number; type: 0 | 1 };
type Announcement = {
  name: string;
  isDesktop: boolean; // not a window alone, nor a camera
  ssrc: number;
  audioSsrc?: number;
  maxBitrate?: number;
};
type Announced = { ok: true; ssrc: number; bitrate: number };
type Of<T> = T & { connectionId: string };

declare module '../../backend/channels' {
  interface Requests {
    'media:list-sources': [{ thumbnails: boolean }, Source[]];
    'media:native-capture-start': [
      OnServer<{
        sourceId: string;
        maxWidth: number;
        maxHeight: number;
        oneSide: boolean; // it is enough when one of them holds
        fps: number;
        audio: boolean;
      }>,
      { id: number; width: number; height: number; audio: boolean; address: string },
    ];
    'media:native-capture-stop': [{ id: number; audioOnly?: true }, Ok];
    'media:get-video-permissions': [
      OnServer,
      { screen: boolean; camera: boolean; maxKbps: number | null }, // null = unknown, -1 = as much as you like
    ];
    'media:start-screen-share': [OnServer<Announcement>, Announced];
    'media:start-camera': [OnServer<Announcement>, Announced];
    'media:configure-broadcast': [
      OnServer<{ mode: Video; bitrate: number }>,
      { ok: boolean; bitrate: number }, // as much as the server allows
    ];
    'media:stop-stream': [OnServer<{ mode: Video }>, null];
    'media:list-broadcasts': [OnServer, Broadcast[]];
    'media:join-broadcast': [OnServer<Reference>, null];
    'media:leave-broadcast': [OnServer<Reference>, null];
    'media:rtc-description': [OnServer<{ mode: 'offer' | 'answer'; sdp: string }>, null];
    'media:rtc-ice-candidate': [OnServer<{ candidate: string; mediaLine: number }>, null];
    'media:rtc-session-reset': [OnServer, null];
    'media:watch-together-search': [{ query: string }, FoundVideo[]];
    'media:watch-together-places': [null, VideoPlaces];
    'media:watch-together-send': [OnServer<WatchMessage>, null];
    'media:play-video-sound': [OnServer, { address: string }];
  }
  interface Events {
    'media:on-broadcasts': Of<{ broadcasts: Broadcast[] }>;
    // How many of the viewers watch each; null = it is not known.
    'connection:on-own-stream-viewers-changed': Of<{ viewers: Viewer[] } & Record<Video, number | null>>;
    'media:on-local-broadcast-ended': Of<{
      mode: Video;
      reason: 'permission' | 'failed' | 'disconnected' | 'stopped';
      message: string;
      words?: Words;
    }>;
    'media:on-local-broadcast-limited': Of<{ mode: Video; bitrate: number }>; // 0 = nothing may go out
    'media:on-rtc-description': Of<{ mode: 'offer' | 'answer'; sdp: string }>;
    'media:on-rtc-ice-candidate': Of<{ media_line?: string; candidate?: string }>;
    'media:on-watch-together': Of<{
      message: WatchMessage;
      clientId: number;
      clientUniqueId: string;
      clientName: string;
    }>;
    'media:on-native-capture-ended': { id: number; reason: CaptureEnd };
    'media:on-native-capture-hidden': { id: number; hidden: boolean };
  }
}
