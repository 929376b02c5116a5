import './channels';
import { request } from '../../../backend/backend';
import { channelPassword } from '../../../actions/files/channelPassword';
import { PictureCache } from '../../../components/pictures/pictureCache';
import type { PictureView, StoredPicture } from './channels';

const cache = new PictureCache(2);

// Loads a picture that the user opens. It is requested at once and does not wait for the other pictures in
// the queue of `cache`.
export const fetchPicture = (connectionId: string, stored: StoredPicture, view: PictureView) =>
  request('chat:fetch-image', {
    connectionId,
    ...stored,
    view,
    password: channelPassword(connectionId, `ch-${stored.cid}`),
  });

const previews = new WeakMap<File, Promise<string | null>>();

// Loads a preview of a file that the user wants to send. The backend creates a safe copy. The page never
// displays the file itself, because a manipulated picture could crash the window.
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
  cache,
  key: `${connectionId} ${stored.cid} ${stored.name}`,
  fetch: () => fetchPicture(connectionId, stored, 'small'),
});
