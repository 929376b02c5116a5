import { errorText } from '../backend/backend';

// Keeps data up to date that has to be read again after every change, however often it changes. Call the
// returned function after each change. Only one request runs at a time, and at most one more follows it.
export function refreshAfterChanges(read: () => Promise<unknown>): () => void {
  let isReading = false;
  let isOld = false;
  const catchUp = async (): Promise<void> => {
    isReading = true;
    while (isOld) {
      isOld = false;
      await read().catch((error: unknown) => console.warn(errorText(error)));
    }
    isReading = false;
  };
  return () => {
    isOld = true;
    if (!isReading) void catchUp();
  };
}
