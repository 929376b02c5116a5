import { errorText } from '../backend/backend';

// Loads data again after changes. Call the returned function after each change. Even if there are many
// changes, only one request runs at a time, and at most one more follows it.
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
