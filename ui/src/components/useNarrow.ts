import { useState, useSyncExternalStore } from 'react';

// Whether the window is at most `width` pixels wide.
export function useNarrow(width: number): boolean {
  const [narrow] = useState(() => matchMedia(`(max-width: ${width}px)`));
  return useSyncExternalStore(
    (changed) => {
      narrow.addEventListener('change', changed);
      return () => narrow.removeEventListener('change', changed);
    },
    () => narrow.matches,
  );
}
