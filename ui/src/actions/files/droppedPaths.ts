import '../../backend/files';
import { onEvent } from '../../backend/backend';
import { baseName } from './listing';

const patience = 1_000; // milliseconds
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
  origins: string[]; // all paths that the dropped files may have come from
}

// Finds the paths of files that were just dropped. `files` may be only some of the dropped files.
export async function droppedPaths(files: File[]): Promise<Dropped> {
  const names = new Set(files.map(({ name }) => name));
  // If a file's name cannot be written in the system's character set, the browser gives the file an empty
  // name. Then any of the dropped paths may belong to this file.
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
