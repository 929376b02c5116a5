export interface StoredPicture {
  cid: number; // id of the channel that stores the picture
  path: string;
  name: string;
}

// 'small' and 'large' are copies for display. They may be scaled down. Animations become still images, except
// for the 'large' copies of small ones. 'file' is the original. It is only for saving, because displaying it
// could crash the window.
export type PictureView = 'small' | 'large' | 'file';

declare module '../../../backend/channels' {
  interface Requests {
    'chat:upload-image': [
      OnServer<{ channelId: string; password: string; data: Uint8Array }>,
      StoredPicture & { size: number },
    ];
    // Returns a data URL, or null if the picture cannot be loaded.
    'chat:fetch-image': [OnServer<StoredPicture & { password: string; view: PictureView }>, string | null];
    // Returns a small copy of a picture before it is sent: a data URL, or null.
    'chat:preview-image': [{ data: Uint8Array }, string | null];
  }
}
