import { quietly, request } from '../backend/backend';
import type { Bookmark } from '../backend/bookmarks';
import { t } from '../texts';
import { showNotice } from './dialogs';
import { isSameServer } from './serverAddress';
import type { Server } from './servers';
import { Store } from './store';

export const bookmarks = new Store<Bookmark[]>([]);

// Loads the bookmarks again. Lists of bookmarks call this before they are shown, because the backend sends no
// event for changes.
export function refreshBookmarks(): void {
  quietly(request('bookmarks:list').then((list) => bookmarks.set(list ?? [])));
}

export const isAmong = (favorites: Bookmark[], server: string): boolean =>
  favorites.some(({ address }) => isSameServer(address, server));

// Adds the server that the user is on, with the nickname and the passwords that they connected with.
export async function addFavorite({ id, status, address }: Server): Promise<void> {
  const login = await request('connection:get-login', { connectionId: id });
  const label = status.get().info?.name || address;
  bookmarks.set(await request('bookmarks:save', { address, ...login, id: '', label }));
  showNotice(t('favorites.saved', { name: label }));
}

// Changes those favourites of a server for which `isMeant` returns true. So the next connection does not use a
// password, an identity or a nickname that the user has replaced.
export async function correctFavorites(
  server: string,
  isMeant: (favorite: Bookmark) => boolean,
  changes: Partial<Bookmark>,
): Promise<void> {
  for (const favorite of await request('bookmarks:list'))
    if (isSameServer(favorite.address, server) && isMeant(favorite))
      bookmarks.set(await request('bookmarks:save', { ...favorite, ...changes }));
}
