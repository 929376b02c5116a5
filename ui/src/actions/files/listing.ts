import { plainName } from '../../texts';
import type { FileEntry } from '../../backend/files';

export type Column = 'name' | 'size' | 'datetime';
export interface Order {
  column: Column;
  isDescending: boolean;
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

// Folders first, whatever the order.
export function sorted(entries: FileEntry[], { column, isDescending }: Order): FileEntry[] {
  const value = (entry: FileEntry) => (column === 'name' ? 0 : (entry[column] ?? 0));
  return [...entries].sort(
    (a, b) =>
      Number(b.type === 'directory') - Number(a.type === 'directory') ||
      (isDescending ? -1 : 1) * (value(a) - value(b) || names.compare(a.name, b.name)),
  );
}

const songs = /\.(aac|aiff?|flac|m4a|mka|mkv|mp3|mp4|og[ag]|opus|wav|webm|wma)$/i;

// What a music bot could play, and the folders in which there may be more.
export const isPlayable = ({ type, name }: FileEntry): boolean => type === 'directory' || songs.test(name);

export const inFolder = (folder: string, name: string): string => `${folder === '/' ? '' : folder}/${name}`;

// Of a path of this computer.
export const baseName = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';

// Names that others have chosen, as names of files here: all different, in no other folder, and none hidden, since a
// hidden file may be one that the system runs.
export function localNames(names: string[]): string[] {
  const taken = new Set<string>();
  for (const name of names) {
    let local = plainName(baseName(name)).replace(/^\.+/, '_') || 'file';
    while (taken.has(local)) local = `_${local}`;
    taken.add(local);
  }
  return [...taken];
}
