import { type RefObject, useEffect, useRef } from 'react';

// Whoever deletes the line that he is on goes on from the chosen one. `count` is the number of lines in the box.
export function useFocusAfterDelete(count: number): RefObject<HTMLDivElement | null> {
  const box = useRef<HTMLDivElement>(null);
  const before = useRef(0);
  useEffect(() => {
    const isShorter = count < before.current;
    before.current = count;
    if (!isShorter) return;
    const goOn = () => {
      if (document.activeElement === document.body)
        box.current?.querySelector<HTMLElement>('input:checked')?.focus();
    };
    const timer = setTimeout(goOn, 100); // once the question has gone
    return () => clearTimeout(timer);
  }, [count]);
  return box;
}
