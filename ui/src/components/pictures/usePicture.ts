import { type RefObject, useCallback, useEffect, useSyncExternalStore } from 'react';
import { whileInSight } from '../whileInSight';
import type { Fetch, PictureShelf } from './pictureShelf';
import { listenForChanges } from './shelves';

export interface WantedPicture {
  shelf: PictureShelf;
  key: string;
  fetch: Fetch;
}

// The address of the picture that belongs to `place`, or null as long as there is none. It is asked for only while the
// place is in sight, and never where others ask for it (`isAsked`).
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
