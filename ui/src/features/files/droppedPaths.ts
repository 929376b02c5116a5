import './channels';
import { onEvent } from '../../backend/backend';
import { baseName } from './listing';

const patience = 1_000; // milliseconds
let latest: string[] = [];
let waiting: (() => void) | null = null;

// Begins to listen; without it there are no paths.
export const followDrops = (): (() => void) =>
  onEvent('files:on-dropped', ({ paths }) => {
    latest = paths;
    waiting?.();
  });

// Where the files lie that were just dropped; nothing when nobody says it.
export async function droppedPaths(files: File[]): Promise<string[]> {
  const areMeant = () => {
    const names = new Set(latest.map(baseName));
    return latest.length === files.length && files.every(({ name }) => names.has(name));
  };
  if (!areMeant()) {
    await new Promise<void>((resolve) => {
      waiting = resolve;
      setTimeout(resolve, patience);
    });
  }
  const paths = areMeant() ? latest : [];
  latest = [];
  return paths;
}
