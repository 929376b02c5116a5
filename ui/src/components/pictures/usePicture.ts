import { type RefObject, useCallback, useEffect, useSyncExternalStore } from 'react';
import { whileInSight } from '../whileInSight';
import type { Fetch, PictureCache } from './pictureShelf';
import { listenForChanges } from './shelves';

export interface WantedPicture {
  shelf: PictureCache;
  key: string;
  fetch: Fetch;
}

// The address of the picture for the element `place`, or null as long as there is none. The picture is
// requested only while the element is in sight. With `isAsked` = false it is never requested, and appears
// only if another element has loaded it.
export function usePicture(
  place: RefObject<Element | null>,
  wanted: WantedPicture | null,
  isAsked = true,
): string | null {
  const { shelf, key } = wanted ?? {};
  useEffect(listenForChanges, []);
  useEffect(
    () =>
      wanted && isAsked && place.current
        ? whileInSight(place.current, () => wanted.shelf.seek(wanted.key, wanted.fetch))
        : undefined,
    [shelf, key],
  );
  return useSyncExternalStore(
    useCallback((watcher) => shelf?.watch(key!, watcher) ?? (() => {}), [shelf, key]),
    () => shelf?.url(key!) ?? null,
  );
}
