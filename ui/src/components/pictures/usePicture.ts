import { type RefObject, useCallback, useEffect, useSyncExternalStore } from 'react';
import { whileInSight } from '../whileInSight';
import type { Fetch, PictureCache } from './pictureCache';
import { listenForChanges } from './pictureCaches';

export interface WantedPicture {
  cache: PictureCache;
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
  const { cache, key } = wanted ?? {};
  useEffect(listenForChanges, []);
  useEffect(
    () =>
      wanted && isAsked && place.current
        ? whileInSight(place.current, () => wanted.cache.seek(wanted.key, wanted.fetch))
        : undefined,
    [cache, key],
  );
  return useSyncExternalStore(
    useCallback((watcher) => cache?.watch(key!, watcher) ?? (() => {}), [cache, key]),
    () => cache?.url(key!) ?? null,
  );
}
