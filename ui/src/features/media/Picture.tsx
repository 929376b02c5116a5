import { useEffect, useRef } from 'react';

interface PictureProps {
  stream: MediaStream;
  label: string;
  isMirrored?: boolean;
  arrived?: () => void; // its first picture
}

export function Picture({ stream, label, isMirrored, arrived }: PictureProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const shown = video.current!;
    shown.srcObject = stream;
    return () => {
      shown.srcObject = null; // or the engine goes on drawing it, unseen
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
