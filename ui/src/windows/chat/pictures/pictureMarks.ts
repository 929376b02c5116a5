import type { StoredPicture } from './channels';

const folder = '/chat-images';

// How a message names a picture that lies among the files of a channel.
export const markOf = ({ cid, path, name }: StoredPicture): string => `[img]${cid}${path}/${name}[/img]`;

// The pictures that a message names, and what else it says.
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
