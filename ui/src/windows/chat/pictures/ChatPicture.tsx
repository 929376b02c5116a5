import './chatPictures.css';
import { ImageIcon } from 'lucide-react';
import { lazy, Suspense, useRef, useState } from 'react';
import type { Server } from '../../../stores/servers';
import { t } from '../../../texts';
import { usePicture } from '../../../components/pictures/usePicture';
import type { StoredPicture } from './channels';
import { smallPicture } from './chatPictures';

const PictureView = lazy(() => import('./PictureView'));

// A picture in the conversation. A click opens it in full size.
export function ChatPicture({ server, stored }: { server: Server; stored: StoredPicture }) {
  const place = useRef<HTMLButtonElement>(null);
  const url = usePicture(place, smallPicture(server.id, stored));
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        ref={place}
        className="chat-picture"
        tabIndex={-1}
        aria-label={t('picture.open')}
        title={t('picture.open')}
        onClick={() => setOpen(true)}
      >
        {url ? <img src={url} alt="" /> : <ImageIcon size={28} aria-hidden />}
      </button>
      {isOpen && (
        <Suspense>
          <PictureView connectionId={server.id} stored={stored} close={() => setOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
