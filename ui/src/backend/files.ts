import type { Words } from '../texts';
import type { OnServer } from './channels';

export interface FileEntry {
  name: string;
  type: 'directory' | 'file';
  size: number;
  path: string; // of the folder
  datetime?: number; // seconds
}

export interface TransferProgress {
  id: number;
  connectionId: string;
  direction: 'upload' | 'download';
  name: string;
  path: string; // with the name
  bytesTransferred: number;
  totalBytes: number;
  percent: number;
  status: 'waiting' | 'running' | 'finished' | 'error' | 'taken'; // taken: its place is, and the user is asked
  words?: Words; // why it failed
  kind?: string; // 'stopped': the user has done it
}

// Where files lie: a folder of a channel, which may have a password.
type InFolder<T = object> = OnServer<{ channelId: string; path?: string; password?: string } & T>;

// Nothing of that name was there. It fails with the kind 'file-exists' when that has changed until its turn comes.
interface OfNewFile {
  isNew?: boolean;
}

declare module './channels' {
  interface Requests {
    'connection:list-channel-files': [InFolder, FileEntry[]];
    'connection:create-channel-folder': [InFolder<{ name: string }>, null];
    'connection:delete-channel-file': [InFolder<{ name: string }>, null];
    'connection:rename-channel-file': [InFolder<{ name: string; newName: string }>, null];
    // These two answer when the file has arrived.
    'connection:upload-channel-file': [
      InFolder<({ sourcePath: string } | { name: string; data: Uint8Array }) & OfNewFile>,
      null,
    ];
    'connection:download-channel-file': [
      InFolder<{ name: string; destinationPath: string; size: number } & OfNewFile>, // as it was listed
      null,
    ];
    'connection:stop-file-transfer': [{ id: number }, null];
    // Those in a hidden folder or in one of the system, and where they lie once all links are followed.
    'files:list-out-of-sight': [{ paths: string[] }, { path: string; place: string }[]];
    'app:open-channel-files-window': [
      // With a music bot the window is there to choose songs for it.
      OnServer<{ channelId: string; channelName: string; pickAudioForBotId?: string }>,
      Ok,
    ];
  }
  interface Events {
    // Until the server has granted it.
    'connection:on-file-transfer-waiting': TransferProgress;
    'connection:on-file-transfer-progress': TransferProgress;
    // Only for the window on which files from the desktop were dropped, about when its page gets the `drop`.
    'files:on-dropped': { paths: string[] };
  }
}
