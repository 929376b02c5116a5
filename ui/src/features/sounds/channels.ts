export interface SoundPack {
  id: string;
  name: string;
  author?: string;
  version?: string;
  catalogId?: string;
  imageFile?: string;
  files: Record<string, string>; // the file for each event, like 'channel.joined'
}

declare module '../../backend/channels' {
  interface Requests {
    'soundpack:list-imported': [null, SoundPack[]];
    'soundpack:get-active': [null, { id: string }];
    'soundpack:set-active': [{ id: string }, { id: string }];
    'soundpack:delete-imported': [{ id: string }, Ok];
    'soundpack:import': [null, SoundPack]; // asks the user for a file
    'soundpack:create-folder': [string, { id: string; path: string }];
    'soundpack:open-folder': [null, { path: string }];
    // `turn` tells when the sound is played: 'next' = after the current sound, 'now' = at once, which
    // interrupts the current sound.
    'voice:play-local-sound': [{ packId: string; file: string; volume: number; turn: 'next' | 'now' }, Ok];
  }
  interface Events {
    'soundpack:on-active-changed': { id: string };
    'connection:on-sound-event': { connectionId: string; key: string };
  }
}
