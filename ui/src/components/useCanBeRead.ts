import { useLayoutEffect, useState } from 'react';

export const timeToRead = 1000; // milliseconds

// Nobody can have read a question that has just come up by itself: a click or a key that was on its way somewhere
// else, like the second half of a double click, must not answer it.
export function useCanBeRead(comesUnasked: boolean, isOnTop: boolean): boolean {
  const [canBeRead, setCanBeRead] = useState(!comesUnasked);
  useLayoutEffect(() => {
    if (!comesUnasked || !isOnTop) return;
    setCanBeRead(false);
    const timer = setTimeout(() => setCanBeRead(true), timeToRead);
    return () => clearTimeout(timer);
  }, [comesUnasked, isOnTop]);
  return canBeRead;
}
