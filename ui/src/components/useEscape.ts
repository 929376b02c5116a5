import { useEffect, useRef } from 'react';

// Escape returns from a details page to the list, and the focus to the opened row. Without this hook, Escape
// would close the window.
export function useEscape(leave: () => void, isInner = true): void {
  const now = useRef(leave);
  now.current = leave;
  const origin = useRef<HTMLElement | null>(null);
  const wasInner = useRef(false);
  // Stores the focused list before the details page opens, so that the list gets the focus back later. The
  // focused row itself cannot be stored, because the list creates its rows again. But the list knows which
  // row had the focus.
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
