import './channels';
import { request } from '../../../backend/backend';
import { channelPassword } from '../../../actions/files/channelPassword';
import { PictureShelf } from '../../../components/pictures/pictureShelf';
import type { StoredPicture } from './channels';

const shelf = new PictureShelf(2);
const small = { width: 640, height: 440 }; // pixels, for screens that show two for one
const lightEnough = 200_000; // characters: such a picture is kept as it is, and moves if it can

// A conversation can hold hundreds of pictures of several megabytes: only small copies stay.
async function shrink(url: string): Promise<string> {
  if (url.length <= lightEnough) return url;
  const picture = new Image();
  picture.src = url;
  await picture.decode();
  const { naturalWidth: width, naturalHeight: height } = picture;
  const scale = Math.min(1, small.width / width, small.height / height);
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const pen = canvas.getContext('2d')!;
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/webp', 0.85);
}

// One that the user opens himself comes at once, whatever else is waited for.
export const fetchPicture = (connectionId: string, stored: StoredPicture, isOpened: boolean) =>
  request('chat:fetch-image', {
    connectionId,
    ...stored,
    isOpened,
    password: channelPassword(connectionId, `ch-${stored.cid}`),
  });

export const smallPicture = (connectionId: string, stored: StoredPicture) => ({
  shelf,
  key: `${connectionId} ${stored.cid} ${stored.name}`,
  async fetch() {
    const url = await fetchPicture(connectionId, stored, false);
    return url && shrink(url);
  },
});
