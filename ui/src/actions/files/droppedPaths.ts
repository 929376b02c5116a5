import '../../backend/files';
import { onEvent } from '../../backend/backend';
import { baseName } from './listing';

const patience = 1_000; // milliseconds
const valid = 5_000; // so that a drop that nobody asked about is not taken for the next one
let latest: string[] = [];
let waiting: (() => void) | null = null;

// Begins to listen; without it there are no paths.
export const followDrops = (): (() => void) =>
  onEvent('files:on-dropped', ({ paths }) => {
    latest = paths;
    setTimeout(() => latest === paths && (latest = []), valid);
    waiting?.();
  });

interface Dropped {
  paths: string[]; // where these files lie; none when nobody says it of all of them
  origins: string[]; // whatever paths they may have come from
}

// Of the files that were just dropped, all or some of them.
export async function droppedPaths(files: File[]): Promise<Dropped> {
  const names = new Set(files.map(({ name }) => name));
  // The browser has no name for a file whose letters the system's locale cannot tell.
  const meant = () => latest.filter((path) => names.has(baseName(path)) || names.has(''));
  if (meant().length !== files.length) {
    await new Promise<void>((resolve) => {
      waiting = resolve;
      setTimeout(resolve, patience);
    });
  }
  const paths = meant();
  const all = latest;
  latest = [];
  return paths.length === files.length ? { paths, origins: paths } : { paths: [], origins: all };
}
