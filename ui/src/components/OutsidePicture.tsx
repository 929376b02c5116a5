import { useState } from 'react';
import { outsidePicture } from '../backend/pictures';
import { webAddress } from './chat/markup';

interface OutsidePictureProps {
  url: string | null | undefined;
  alt: string;
  connectionId?: string; // of the server that has chosen it
}

// A picture from the web. Nothing when there is none, or when it cannot be loaded.
export function OutsidePicture({ url, alt, connectionId }: OutsidePictureProps) {
  const [failed, setFailed] = useState('');
  const address = webAddress(url ?? '');
  if (!address || failed === address) return null;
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
