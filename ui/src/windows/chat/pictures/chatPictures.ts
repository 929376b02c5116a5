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

export const smallPicture = (connectionId: string, stored: StoredPicture) => ({
  shelf,
  key: `${connectionId} ${stored.cid} ${stored.name}`,
  fetch: () => fetchPicture(connectionId, stored, 'small'),
});
