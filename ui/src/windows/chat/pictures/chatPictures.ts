import './channels';
import { request } from '../../../backend/backend';
import { channelPassword } from '../../../actions/files/channelPassword';
import { PictureShelf } from '../../../components/pictures/pictureShelf';
import type { PictureView, StoredPicture } from './channels';

const shelf = new PictureShelf(2);

// One that the user opens himself comes at once, whatever else is waited for.
export const fetchPicture = (connectionId: string, stored: StoredPicture, view: PictureView) =>
  request('chat:fetch-image', {
    connectionId,
    ...stored,
    view,
    password: channelPassword(connectionId, `ch-${stored.cid}`),
  });

const previews = new WeakMap<File, Promise<string | null>>();

// Never drawn from the file itself: it may come from anybody, and be made to end the window.
export function previewOf(file: File): Promise<string | null> {
  const known = previews.get(file);
  if (known) return known;
  const asked = file
    .arrayBuffer()
    .then((bytes) => request('chat:preview-image', { data: new Uint8Array(bytes) }));
  previews.set(file, asked);
  return asked;
}

export const smallPicture = (connectionId: string, stored: StoredPicture) => ({
  shelf,
  key: `${connectionId} ${stored.cid} ${stored.name}`,
  fetch: () => fetchPicture(connectionId, stored, 'small'),
});
