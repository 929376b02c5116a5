import { useEffect, useRef } from 'react';

// Escape leaves an inner page before it closes the window, which listens further out.
export function useEscape(leave: () => void, isInner = true): void {
  const now = useRef(leave);
  now.current = leave;
  useEffect(() => {
    if (!isInner) return;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      now.current();
    };
    document.addEventListener('keydown', onKey);
    return () => document.removeEventListener('keydown', onKey);
  }, [isInner]);
}
