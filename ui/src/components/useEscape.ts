import { useEffect, useRef } from 'react';

// Escape leaves an inner page before it closes the window, which listens further out. Whoever leaves it goes on from
// the row that he has opened.
export function useEscape(leave: () => void, isInner = true): void {
  const now = useRef(leave);
  now.current = leave;
  const origin = useRef<HTMLElement | null>(null);
  const wasInner = useRef(false);
  // Before the inner page takes the focus. A hidden list draws its rows anew, but knows which one has the keys.
  if (isInner && !wasInner.current)
    origin.current = document.activeElement?.closest<HTMLElement>('[role=grid]') ?? null;
  wasInner.current = isInner;
  useEffect(() => {
    if (!isInner) return;
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      event.preventDefault();
      now.current();
    };
    document.addEventListener('keydown', onKey);
    return () => {
      document.removeEventListener('keydown', onKey);
      if (document.activeElement === document.body) origin.current?.focus();
    };
  }, [isInner]);
}
