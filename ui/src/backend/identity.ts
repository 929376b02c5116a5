export interface Identity {
  id: string;
  name: string;
  securityLevel: number;
  uniqueId?: string;
  isDefault?: boolean;
  hasPrivateKey: boolean;
}

export interface ImportCounts {
  imported: number;
  skipped: number;
}

// The user's files that were damaged when the program started, and how many entries could still be read from
// each.
export interface DamagedFiles {
  folder: string;
  files: { name: string; rescued: number }[];
}

declare module './channels' {
  interface Requests {
    'app:take-damaged-files': [null, DamagedFiles];
    'identity:list': [null, Identity[]];
    'identity:get-active': [null, Identity];
    'identity:set-active': [{ id: string }, Identity];
    'identity:create': [{ name: string }, Identity];
    'identity:import': [{ name: string; privateKey: string }, Identity];
    'identity:delete': [{ id: string }, Identity[]];
    'identity:rename': [{ id: string; name: string }, Identity];
    'identity:import-file': [null, Identity | null];
    'identity:export-file': [{ id: string }, Ok | null];
    'identity:import-legacy': [null, ImportCounts];
  }
}
