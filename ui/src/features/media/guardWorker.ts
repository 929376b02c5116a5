import { isTooLarge, sizesIn } from './keyPictures';
import type { GuardOrder } from './streamGuard';

onmessage = ({ data: { readable, writable, video } }: MessageEvent<GuardOrder>) => {
  const checked = video === undefined ? readable : readable.pipeThrough(withoutTooLarge(video));
  checked.pipeTo(writable).catch(() => {}); // the connection was closed
};

function withoutTooLarge(video: number): TransformStream<RTCEncodedVideoFrame, RTCEncodedVideoFrame> {
  let isRefused = false;
  return new TransformStream({
    transform(picture, passed) {
      const sizes = sizesIn(new Uint8Array(picture.data));
      if (sizes.length > 0) {
        isRefused = sizes.some(isTooLarge);
        if (isRefused) postMessage(video);
      }
      if (!isRefused) passed.enqueue(picture);
    },
  });
}
