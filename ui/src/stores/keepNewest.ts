import { errorText } from '../backend/backend';

// For what has to be read again whenever something has changed, however often that is: gives what to call then. One
// question is under way, and at most one behind it.
export function keepNewest(read: () => Promise<unknown>): () => void {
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
