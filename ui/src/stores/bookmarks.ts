import { quietly, request } from '../backend/backend';
import type { Bookmark } from '../backend/bookmarks';
import { t } from '../texts';
import { showNotice } from './dialogs';
import { isSameServer } from './serverAddress';
import type { Server } from './servers';
import { Store } from './store';

export const bookmarks = new Store<Bookmark[]>([]);

// No event tells of changes, so whoever shows the list reads it again first.
export function refreshBookmarks(): void {
  quietly(request('bookmarks:list').then((list) => bookmarks.set(list ?? [])));
}

export const isAmong = (favorites: Bookmark[], server: string): boolean =>
  favorites.some(({ address }) => isSameServer(address, server));

// The server the user is on, with the name and the passwords that led there.
export async function addFavorite({ id, status, address }: Server): Promise<void> {
  const login = await request('connection:get-login', { connectionId: id });
  const label = status.get().info?.name || address;
  bookmarks.set(await request('bookmarks:save', { address, ...login, id: '', label }));
  showNotice(t('favorites.saved', { name: label }));
}
