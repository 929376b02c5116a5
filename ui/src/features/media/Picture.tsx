import { useEffect, useRef } from 'react';

interface PictureProps {
  stream: MediaStream;
  label: string;
  isMirrored?: boolean;
  arrived?: () => void; // its first picture
}

// A screen that stands still sends its next picture after seconds: until then another place shows the one before.
const lastOf = new WeakMap<MediaStream, string>();

function keep(stream: MediaStream, shown: HTMLVideoElement): void {
  if (!shown.videoWidth) return;
  const copy = document.createElement('canvas');
  copy.width = shown.videoWidth;
  copy.height = shown.videoHeight;
  copy.getContext('2d')!.drawImage(shown, 0, 0);
  lastOf.set(stream, copy.toDataURL('image/jpeg'));
}

export function Picture({ stream, label, isMirrored, arrived }: PictureProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const shown = video.current!;
    const last = lastOf.get(stream);
    if (last) {
      shown.poster = last;
      arrived?.();
    }
    shown.srcObject = stream;
    return () => {
      keep(stream, shown);
      shown.srcObject = null; // or the browser goes on drawing it, unseen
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
