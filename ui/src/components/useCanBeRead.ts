import { useLayoutEffect, useState } from 'react';

export const timeToRead = 1000; // milliseconds

// Dialogs that open by themselves ignore clicks and keys for one second. The user cannot have read them yet,
// so the click was meant for something else.
export function useCanBeRead(comesUnasked: boolean, isOnTop: boolean, time = timeToRead): boolean {
  const [canBeRead, setCanBeRead] = useState(!comesUnasked);
  useLayoutEffect(() => {
    if (!comesUnasked || !isOnTop) return;
    setCanBeRead(false);
    const timer = setTimeout(() => setCanBeRead(true), time);
    return () => clearTimeout(timer);
  }, [comesUnasked, isOnTop]);
  return canBeRead;
}
