import { formatsIn, refusalOf } from './keyPictures';
import type { GuardOrder, GuardReport } from './streamGuard';

onmessage = ({ data: { readable, writable, video } }: MessageEvent<GuardOrder>) => {
  const checked = video === undefined ? readable : readable.pipeThrough(withoutRefused(video));
  checked.pipeTo(writable).catch(() => {}); // the connection was closed
};

function withoutRefused(video: number): TransformStream<RTCEncodedVideoFrame, RTCEncodedVideoFrame> {
  let isRefused = false;
  return new TransformStream({
    transform(picture, passed) {
      const formats = formatsIn(new Uint8Array(picture.data));
      if (formats.length > 0) {
        const refusal = formats.map(refusalOf).find(Boolean);
        isRefused = refusal !== undefined;
        if (refusal) postMessage({ video, refusal } satisfies GuardReport);
      }
      if (!isRefused) passed.enqueue(picture);
    },
  });
}
