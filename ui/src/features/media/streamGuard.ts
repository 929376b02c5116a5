import type { Refusal } from './keyPictures';
import type { EncodedStreams } from './webrtc';

export interface GuardOrder extends EncodedStreams {
  video?: number; // the number of a received video, whose pictures are checked
}
export interface GuardReport {
  video: number;
  refusal: Refusal;
}

// In older browsers, encoded pictures reach a worker only by way of the page. All videos would stand still while
// the page is busy, also those that the user sends.
export const canGuard = (): boolean => Number(/Chrome\/(\d+)/.exec(navigator.userAgent)?.[1]) >= 122;

const refused = new WeakMap<MediaStreamTrack, Refusal>();
// Why pictures of this video were not decoded. undefined = they were.
export const whyRefused = (track: MediaStreamTrack): Refusal | undefined => refused.get(track);

// Checks the format of the pictures that a WebRTC connection receives, before the browser decodes them. For this,
// all that the connection sends and receives has to pass through a script, sound as well. A worker does this, so
// that nothing waits for the page.
export class StreamGuard {
  private readonly worker = new Worker(new URL('./guardWorker.ts', import.meta.url), { type: 'module' });
  private readonly tracks: MediaStreamTrack[] = [];

  constructor() {
    this.worker.onmessage = ({ data: { video, refusal } }: MessageEvent<GuardReport>) =>
      refused.set(this.tracks[video]!, refusal);
  }

  // Call this as soon as a transceiver exists, and whenever it begins to receive another stream.
  follow({ sender, receiver }: RTCRtpTransceiver): void {
    const { track } = receiver;
    refused.delete(track);
    if (this.tracks.includes(track)) return;
    const video = this.tracks.push(track) - 1;
    this.pass(sender.createEncodedStreams());
    this.pass(receiver.createEncodedStreams(), track.kind === 'video' ? video : undefined);
  }

  private pass({ readable, writable }: EncodedStreams, video?: number): void {
    this.worker.postMessage({ readable, writable, video } satisfies GuardOrder, [readable, writable]);
  }

  close(): void {
    this.worker.terminate();
  }
}
