import type { ClientNode } from '../../backend/tree';
import { avatarPicture } from './pictureCaches';

// Returns the value for an element's `data-face` attribute. With it, the element's tooltip also shows the
// person's avatar.
export function tipFace(connectionId: string, { meta: { uid, avatarHash } }: ClientNode): string | undefined {
  return uid && avatarHash ? JSON.stringify([connectionId, uid, avatarHash]) : undefined;
}

// Shows a person's avatar in the tooltip that has just opened for the element `owner`. The returned function
// stops loading the avatar.
export function showFace(owner: HTMLElement, tip: HTMLElement): (() => void) | undefined {
  if (!owner.dataset.face) return;
  const { cache, key, fetch } = avatarPicture(
    ...(JSON.parse(owner.dataset.face) as [string, string, string]),
  );
  const place = document.createElement('span'); // reserves the space until the picture is loaded
  place.className = 'tip-face';
  const picture = document.createElement('img');
  picture.alt = '';
  const draw = () => {
    const url = cache.url(key);
    if (!url) return;
    picture.src = url;
    place.append(picture);
  };
  draw();
  tip.prepend(place);
  const ends = [cache.watch(key, draw), cache.seek(key, fetch)];
  return () => ends.forEach((end) => end());
}
