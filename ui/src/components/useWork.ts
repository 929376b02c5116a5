import { useEffect, useRef, useState } from 'react';
import { outcomeText } from '../backend/backend';

// Runs a form's action. `busy` is true while it runs, and `error` says why it has failed. `work` returns
// whether the action has succeeded.
export function useWork(textOf = outcomeText) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  // The element that had the focus before the action. The clicked button is disabled during the action and
  // loses the focus. It gets the focus back afterwards, because a dialog without the focus does not react to
  // Escape.
  const focused = useRef<Element | null>(null);
  useEffect(() => {
    if (busy || document.activeElement !== document.body) return;
    if (focused.current instanceof HTMLElement) focused.current.focus();
  }, [busy]);

  async function work(task: () => unknown): Promise<boolean> {
    focused.current = document.activeElement;
    setBusy(true);
    setError('');
    try {
      await task();
      return true;
    } catch (failure) {
      setError(textOf(failure));
      return false;
    } finally {
      setBusy(false);
    }
  }
  return { busy, error, work };
}

export type Work = ReturnType<typeof useWork>;
