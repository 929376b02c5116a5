import { useEffect } from 'react';

// For what other windows change without an event: it is read at once, and whenever the user comes back.
export function useOnFocus(read: () => void): void {
  useEffect(() => {
    read();
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, []);
}
