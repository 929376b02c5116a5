import { type ReactNode, useState } from 'react';
import { outsidePicture } from '../backend/pictures';
import { webAddress } from './markup/markup';

interface OutsidePictureProps {
  url: string | null | undefined;
  alt: string;
  connectionId?: string; // the server that chose the picture
  children?: ReactNode; // shown if there is no picture, or if it cannot be loaded
}

// A picture from the web.
export function OutsidePicture({ url, alt, connectionId, children }: OutsidePictureProps) {
  const [failed, setFailed] = useState('');
  const address = webAddress(url ?? '');
  if (!address || failed === address) return children;
  return (
    <img
      src={outsidePicture(address, connectionId)}
      alt={alt}
      title={alt || undefined}
      loading="lazy"
      onError={() => setFailed(address)}
    />
  );
}
