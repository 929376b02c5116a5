import { withoutControls } from '../../texts';
import type { FileEntry } from '../../backend/files';

const songs = /\.(aac|aiff?|flac|m4a|mka|mkv|mp3|mp4|og[ag]|opus|wav|webm|wma)$/i;

// Whether a music bot could play this file. Folders are included, because they may contain songs.
export const isPlayable = ({ type, name }: FileEntry): boolean => type === 'directory' || songs.test(name);

export const inFolder = (folder: string, name: string): string => `${folder === '/' ? '' : folder}/${name}`;

// The last part of a path on this computer.
export const baseName = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? '';

// Returns safe names for downloaded files, because other users have chosen the original names. All returned
// names are different. They contain no folders, and do not begin with a dot: the system may run a hidden
// file.
export function localNames(names: string[]): string[] {
  const taken = new Set<string>();
  for (const name of names) {
    let local = withoutControls(baseName(name)).replace(/^\.+/, '_') || 'file';
    while (taken.has(local)) local = `_${local}`;
    taken.add(local);
  }
  return [...taken];
}
