import { useEffect } from 'react';

const unsaved = new Set<object>();

// While `isUnsaved` holds, the Escape key does not close the window.
export function useUnsaved(isUnsaved: boolean): void {
  useEffect(() => {
    if (!isUnsaved) return;
    const mark = {};
    unsaved.add(mark);
    return () => void unsaved.delete(mark);
  }, [isUnsaved]);
}

export const hasUnsaved = (): boolean => unsaved.size > 0;
