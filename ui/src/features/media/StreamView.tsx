import { useEffect, useRef } from 'react';
import { isTooLarge } from './keyPictures';

interface PictureProps {
  stream: MediaStream;
  label: string;
  isMirrored?: boolean;
  arrived?: () => void; // called when the first picture is visible
}

// The last picture of each stream. If a shared screen does not change, its next picture arrives only after
// seconds. A new `<Picture>` shows the stored one until then.
export const lastFrames = new WeakMap<MediaStream, string>();

const widest = 1920;

export function saveLastFrame(stream: MediaStream, shown: HTMLVideoElement): void {
  const { videoWidth: width, videoHeight: height } = shown;
  if (!width || isTooLarge({ width, height })) return;
  const scale = Math.min(1, widest / width);
  const copy = document.createElement('canvas');
  copy.width = Math.round(width * scale);
  copy.height = Math.round(height * scale);
  copy.getContext('2d')!.drawImage(shown, 0, 0, copy.width, copy.height);
  lastFrames.set(stream, copy.toDataURL('image/jpeg'));
}

export function StreamView({ stream, label, isMirrored, arrived }: PictureProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const shown = video.current!;
    const last = lastFrames.get(stream);
    if (last) {
      shown.poster = last;
      arrived?.();
    }
    shown.srcObject = stream;
    return () => {
      saveLastFrame(stream, shown);
      shown.srcObject = null; // otherwise the browser would go on drawing the stream into the removed element
    };
  }, [stream]);
  return (
    <video
      ref={video}
      className={isMirrored ? 'picture mirrored' : 'picture'}
      aria-label={label}
      onLoadedData={arrived}
      autoPlay
      muted
    />
  );
}
