import type { Words } from '../texts';
import type { OnServer } from './channels';

export interface FileEntry {
  name: string;
  type: 'directory' | 'file';
  size: number;
  path: string; // path of the folder that contains this entry
  datetime?: number; // when the file was last changed, in seconds since 1970
}

export interface TransferProgress {
  id: number;
  connectionId: string;
  direction: 'upload' | 'download';
  name: string;
  path: string; // includes the name
  bytesTransferred: number;
  totalBytes: number;
  percent: number;
  // The status 'taken' means that a file of this name already exists, and the user has to decide.
  status: 'waiting' | 'running' | 'finished' | 'error' | 'taken';
  words?: Words; // the reason why the transfer has failed
  // 'stopped' = the user has stopped the transfer. 'refused-with-others' = the server has refused another file
  // of the same drop, and so also this one.
  kind?: string;
}

// Requests about files name a channel, a folder in this channel, and the channel's password if it has one.
type InFolder<T = object> = OnServer<{ channelId: string; path?: string; password?: string } & T>;

// `isNew` is true if no file had this name when the user started the transfer. If a file has this name when
// the transfer begins, the request fails with the kind 'file-exists'.
interface OfNewFile {
  isNew?: boolean;
}

declare module './channels' {
  interface Requests {
    'connection:list-channel-files': [InFolder, FileEntry[]];
    'connection:create-channel-folder': [InFolder<{ name: string }>, null];
    'connection:delete-channel-file': [InFolder<{ name: string }>, null];
    'connection:rename-channel-file': [InFolder<{ name: string; newName: string }>, null];
    // Uploads and downloads: the backend answers only when the whole file has been transferred.
    'connection:upload-channel-file': [
      InFolder<({ sourcePath: string } | { name: string; data: Uint8Array }) & OfNewFile>,
      null,
    ];
    'connection:download-channel-file': [
      // `size` is the file's size in the server's file list.
      InFolder<{ name: string; destinationPath: string; size: number } & OfNewFile>,
      null,
    ];
    'connection:stop-file-transfer': [{ id: number }, null];
    // Returns the files that are in hidden or system folders, so that the user can be warned before an
    // upload. `place` is the file's real path, without symlinks.
    'files:list-out-of-sight': [{ paths: string[] }, { path: string; place: string }[]];
    'app:open-channel-files-window': [
      // `pickAudioForBotId`: the window is for choosing songs for this music bot.
      OnServer<{ channelId: string; channelName: string; pickAudioForBotId?: string }>,
      Ok,
    ];
  }
  interface Events {
    // Sent while a file transfer waits, because the server has not accepted it yet.
    'connection:on-file-transfer-waiting': TransferProgress;
    'connection:on-file-transfer-progress': TransferProgress;
    // Only sent to the window on which the user has dropped files from the desktop, at about the same time as
    // its page gets the `drop` event.
    'files:on-dropped': { paths: string[] };
  }
}
