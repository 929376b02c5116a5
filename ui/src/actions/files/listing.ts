import { plainName } from '../../texts';
import type { FileEntry } from '../../backend/files';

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
