import type { ClientNode } from '../../backend/tree';
import { avatarPicture } from './shelves';

// What an element with a tip has in `data-face`, so that the tip shows somebody's avatar too.
export function tipFace(connectionId: string, { meta: { uid, avatarHash } }: ClientNode): string | undefined {
  return uid && avatarHash ? JSON.stringify([connectionId, uid, avatarHash]) : undefined;
}

// Puts the avatar into the tip that has just opened for `owner`; the function ends the wish for it.
export function showFace(owner: HTMLElement, tip: HTMLElement): (() => void) | undefined {
  if (!owner.dataset.face) return;
  const { shelf, key, fetch } = avatarPicture(
    ...(JSON.parse(owner.dataset.face) as [string, string, string]),
  );
  const place = document.createElement('span'); // there before the picture
  place.className = 'tip-face';
  const picture = document.createElement('img');
  picture.alt = '';
  const draw = () => {
    const url = shelf.url(key);
    if (!url) return;
    picture.src = url;
    place.append(picture);
  };
  draw();
  tip.prepend(place);
  const ends = [shelf.watch(key, draw), shelf.seek(key, fetch)];
  return () => ends.forEach((end) => end());
}
