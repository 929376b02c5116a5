import type { Words } from '../../texts';

export type Video = 'screen' | 'camera';

// A screen or window that the user can share.
export interface Source {
  id: string;
  label: string;
  kind: 'screen' | 'window';
  thumbnail?: string;
  icon?: string;
}

// A camera or screen that somebody in the channel shares.
export interface Broadcast {
  clientId: number;
  broadcastId: number;
  type: 0 | 1; // 0 = camera, 1 = screen
  nickname?: string;
  uniqueId?: string;
}

export interface Viewer {
  clientId: number;
  nickname: string;
}

// A message between the pages of people who watch a video together.
export interface WatchMessage {
  type: 'control' | 'update-status' | 'player-closed'; // `player-closed` ends the video for everybody
  payload: {
    videoUrl?: string;
    followingId?: number; // client number of the leader, whose player all others follow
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

// URL templates of the video site, in which "{video}" stands for the video's id.
export interface VideoPlaces {
  player: string; // the address of the player, for an `<iframe>`
  page: string;
}

export type CaptureEnd = 'source-closed' | 'failed' | 'stalled' | 'disconnected' | 'window-closed';

type Reference = { broadcastId: number; type: 0 | 1 };
type Announcement = {
  name: string;
  isDesktop: boolean; // a whole screen, not just a window or a camera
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
        oneSide: boolean; // only the width or the height has to be within its limit, not both
        fps: number;
        audio: boolean;
      }>,
      { id: number; width: number; height: number; audio: boolean; address: string },
    ];
    'media:native-capture-stop': [{ id: number; audioOnly?: true }, Ok];
    'media:get-video-permissions': [
      OnServer,
      // `maxKbps`: null = unknown, -1 = no limit
      { screen: boolean; camera: boolean; maxKbps: number | null },
    ];
    'media:start-screen-share': [OnServer<Announcement>, Announced];
    'media:start-camera': [OnServer<Announcement>, Announced];
    'media:configure-broadcast': [
      OnServer<{ mode: Video; bitrate: number } & Pick<Announcement, 'name' | 'isDesktop'>>,
      { ok: boolean; bitrate: number }, // `bitrate` is what the server allows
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
    // `viewers` are the people who watch the user's screen or camera. `screen` and `camera` are the numbers
    // of viewers for each; null = unknown.
    'connection:on-own-stream-viewers-changed': Of<{ viewers: Viewer[] } & Record<Video, number | null>>;
    'media:on-local-broadcast-ended': Of<{
      mode: Video;
      reason: 'permission' | 'failed' | 'disconnected' | 'stopped';
      message: string;
      words?: Words;
    }>;
    // The server has changed the highest bitrate that it allows for the user's screen or camera. 0 = the user
    // may no longer share it.
    'media:on-local-broadcast-limited': Of<{ mode: Video; bitrate: number }>;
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
