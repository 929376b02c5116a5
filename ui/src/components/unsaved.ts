import { useEffect } from 'react';
import { holdWindow } from '../backend/closing';

const unsaved = new Set<object>();

// While `isUnsaved` holds, nobody closes the window without being asked.
export function useUnsaved(isUnsaved: boolean): void {
  useEffect(() => {
    if (!isUnsaved) return;
    const mark = {};
    unsaved.add(mark);
    const release = holdWindow();
    return () => {
      unsaved.delete(mark);
      release();
    };
  }, [isUnsaved]);
}

export const hasUnsaved = (): boolean => unsaved.size > 0;
