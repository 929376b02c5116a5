import { useEffect } from 'react';

// For data that other windows change without an event: reads it at once, and whenever this window gets the
// focus.
export function useOnFocus(read: () => void): void {
  useEffect(() => {
    read();
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, []);
}
