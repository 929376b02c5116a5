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

const pause = 30_000; // milliseconds between two requests while the window is visible

// For data that other users may change, and for which the server sends no events: reads it again whenever this
// window gets the focus, and every 30 s while it is visible.
export function useFresh(read: () => void): void {
  useEffect(() => {
    window.addEventListener('focus', read);
    const timer = setInterval(() => document.visibilityState === 'visible' && read(), pause);
    return () => {
      window.removeEventListener('focus', read);
      clearInterval(timer);
    };
  }, [read]);
}
