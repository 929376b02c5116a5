import '../../backend/files';
import { onEvent } from '../../backend/backend';
import { baseName } from './listing';

const patience = 1_000; // ms; how long the page waits for the paths of dropped files
// After this time (in milliseconds) the paths of dropped files are deleted. Otherwise the next drag and drop
// could get the old paths.
const valid = 5_000;
let latest: string[] = [];
let waiting: (() => void) | null = null;

// Starts to receive the paths of dropped files from the backend. Before this call, `droppedPaths` finds no
// paths.
export const followDrops = (): (() => void) =>
  onEvent('files:on-dropped', ({ paths }) => {
    latest = paths;
    setTimeout(() => latest === paths && (latest = []), valid);
    waiting?.();
  });

interface Dropped {
  paths: string[]; // where the files are on this computer; empty if not all paths are known
  origins: string[]; // where the files may come from: `paths`, or all dropped paths if `paths` is empty
}

// Finds the paths of files that were just dropped. `files` may be only some of the dropped files.
export async function droppedPaths(files: File[]): Promise<Dropped> {
  const names = new Set(files.map(({ name }) => name));
  // If the system's character set cannot represent a file's name, the browser reports an empty name. Then
  // each of the dropped paths may belong to this file.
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
