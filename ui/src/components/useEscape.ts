import { useEffect, useRef } from 'react';

// Escape leaves an inner page, and the focus returns to the list row that the user had opened. Without this
// handler Escape would close the whole window.
export function useEscape(leave: () => void, isInner = true): void {
  const now = useRef(leave);
  now.current = leave;
  const origin = useRef<HTMLElement | null>(null);
  const wasInner = useRef(false);
  // Remembers the list before the inner page takes the focus. The row itself would be of no use: a hidden
  // list draws its rows anew, but knows which one is current.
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
