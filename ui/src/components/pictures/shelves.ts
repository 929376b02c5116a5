import '../../backend/icons';
import { onEvent, request } from '../../backend/backend';
import type { Resolved } from '../../backend/icons';
import { onLogin, serverById } from '../../stores/servers';
import { PictureShelf } from './pictureShelf';

const icons = new PictureShelf(6);
const avatars = new PictureShelf(2);

function urlOf({ status, url, errorMessage }: Resolved): string | null {
  if (status === 'error') console.info(errorMessage);
  return url ?? null;
}

// Who knows the server's unique id gives it: the same icon is then known in every connection to that server.
export interface IconPlace {
  connectionId: string;
  serverUniqueId?: string;
}

export const iconPicture = (iconId: number, { connectionId, serverUniqueId }: IconPlace) => ({
  shelf: icons,
  key: `${iconId} ${serverUniqueId ?? `in ${connectionId}`}`,
  async fetch() {
    const server =
      serverUniqueId ?? (await request('connection:get-server-info', { connectionId }))?.uniqueId;
    return urlOf(await request('icons:resolve', { connectionId, iconId, serverUniqueId: server ?? '' }));
  },
});

export const avatarPicture = (connectionId: string, uniqueId: string, avatarHash: string) => ({
  shelf: avatars,
  // No server gives a face to people of another.
  key: `${connectionId} ${serverById(connectionId)?.address} ${uniqueId} ${avatarHash}`,
  fetch: async () =>
    urlOf(await request('connection:resolve-avatar', { connectionId, uniqueId, avatarHash })),
});

let isListening = false;

export function listenForChanges(): void {
  if (isListening) return;
  isListening = true;
  onEvent('icons:on-changed', ({ iconId }) => icons.renew((key) => key.startsWith(`${iconId} `)));
  // Without a connection nobody could be asked.
  onLogin(() => [icons, avatars].forEach((shelf) => shelf.renew((_, url) => !url)));
}
