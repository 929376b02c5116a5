import type { StoredPicture } from './channels';

const folder = '/chat-images';

// The tag that stands for a picture in the text of a message. It contains the channel that stores the
// picture, and the picture's path.
export const pictureTag = ({ cid, path, name }: StoredPicture): string => `[img]${cid}${path}/${name}[/img]`;

// Finds the pictures in a message, and returns them and the rest of the text.
export function takePictures(text: string): { text: string; pictures: StoredPicture[] } {
  const pictures: StoredPicture[] = [];
  const rest = text.replace(
    /\[img\](\d{1,18})\/chat-images\/([^/\\[\]\n]{1,200})\[\/img\]/gi,
    (mark, cid: string, name: string) => {
      if (pictures.length >= mostInOne) return mark;
      pictures.push({ cid: Number(cid), path: folder, name });
      return '';
    },
  );
  return pictures.length > 0 ? { text: rest.trim(), pictures } : { text, pictures };
}

const mostInOne = 10;
