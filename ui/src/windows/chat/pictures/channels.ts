export interface StoredPicture {
  cid: number; // of the channel in which it lies
  path: string;
  name: string;
}

// What is drawn may be a copy, and a large one that moves stands still. 'file' is for storing, never for drawing.
export type PictureView = 'small' | 'large' | 'file';

declare module '../../../backend/channels' {
  interface Requests {
    'chat:upload-image': [
      OnServer<{ channelId: string; password: string; data: Uint8Array }>,
      StoredPicture & { size: number },
    ];
    // A data URL; null when it cannot be had.
    'chat:fetch-image': [OnServer<StoredPicture & { password: string; view: PictureView }>, string | null];
    // A small copy of one that is to be sent, likewise.
    'chat:preview-image': [{ data: Uint8Array }, string | null];
  }
}
