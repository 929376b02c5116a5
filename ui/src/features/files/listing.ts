import type { FileEntry } from './channels';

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

export const inFolder = (folder: string, name: string): string => `${folder === '/' ? '' : folder}/${name}`;

// Of a path of this computer.
export const baseName = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';

// A name that the server has chosen, as the name of a file here.
export function localName(name: string): string {
  const last = baseName(name);
  return last === '.' || last === '..' ? '' : last;
}
