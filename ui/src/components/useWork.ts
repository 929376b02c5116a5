import { useState } from 'react';
import { outcomeText } from '../backend/backend';

// For forms: whether their work is going on, and why it has failed. `work` tells whether it has succeeded.
export function useWork(textOf = outcomeText) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function work(task: () => unknown): Promise<boolean> {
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
