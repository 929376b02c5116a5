import { quietly, request } from '../backend/backend';
import type { Bookmark } from '../backend/bookmarks';
import { Store } from './store';

export const bookmarks = new Store<Bookmark[]>([]);

// No event tells of changes, so whoever shows the list reads it again first.
export function refreshBookmarks(): void {
  quietly(request('bookmarks:list').then((list) => bookmarks.set(list ?? [])));
}
