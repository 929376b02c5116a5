import { useLayoutEffect, useState } from 'react';

export const timeToRead = 1000; // milliseconds

// A question that opens by itself ignores clicks and keys for its first second. Nobody can have read the
// question yet, so the user meant something else, for example the second half of a double click.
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
