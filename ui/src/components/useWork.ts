import { useEffect, useRef, useState } from 'react';
import { outcomeText } from '../backend/backend';

// Runs a form's action. `busy` is true while it runs, and `error` says why it has failed. `work` returns
// whether the action has succeeded.
export function useWork(textOf = outcomeText) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  // The pressed button is disabled during the work and loses the focus. It gets the focus back afterwards,
  // since without it a dialog does not receive the Escape key.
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
