import type { ImportCounts } from './identity';

// A saved server. To connect to it, send the bookmark with the request `connection:connect`.
export interface Bookmark {
  id: string;
  label: string;
  address: string;
  nickname?: string;
  password?: string;
  defaultChannel?: string;
  channelPassword?: string;
  identityId?: string;
  useForumIdentity?: boolean;
  autoConnect?: boolean;
}

declare module './channels' {
  interface Requests {
    'bookmarks:list': [null, Bookmark[]];
    'bookmarks:save': [Bookmark, Bookmark[]];
    'bookmarks:delete': [{ id: string }, Bookmark[]];
    'bookmarks:export-file': [{ withPasswords: boolean }, { count: number } | null];
    'bookmarks:import-file': [null, Bookmark[] | null];
    'bookmarks:import-legacy': [null, ImportCounts];
  }
}
