import { useEffect, useRef } from 'react';

interface PictureProps {
  stream: MediaStream;
  label: string;
  isMirrored?: boolean;
}

export function Picture({ stream, label, isMirrored }: PictureProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    video.current!.srcObject = stream;
  }, [stream]);
  return (
    <video
      ref={video}
      className={isMirrored ? 'picture mirrored' : 'picture'}
      aria-label={label}
      autoPlay
      muted
    />
  );
}
