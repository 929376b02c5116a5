import '../../backend/icons';
import { onEvent, request } from '../../backend/backend';
import type { Resolved } from '../../backend/icons';
import { onLogin, serverById } from '../../stores/servers';
import { PictureCache } from './pictureCache';

const icons = new PictureCache(6);
const avatars = new PictureCache(2);

function urlOf({ status, url, errorMessage }: Resolved): string | null {
  if (status === 'error') console.info(errorMessage);
  return url ?? null;
}

// Where an icon comes from. With `serverUniqueId`, several connections to the same server share the loaded
// icon.
export interface IconPlace {
  connectionId: string;
  serverUniqueId?: string;
}

export const iconPicture = (iconId: number, { connectionId, serverUniqueId }: IconPlace) => ({
  cache: icons,
  key: `${iconId} ${serverUniqueId ?? `in ${connectionId}`}`,
  async fetch() {
    const server =
      serverUniqueId ?? (await request('connection:get-server-info', { connectionId }))?.uniqueId;
    return urlOf(await request('icons:resolve', { connectionId, iconId, serverUniqueId: server ?? '' }));
  },
});

export const avatarPicture = (connectionId: string, uniqueId: string, avatarHash: string) => ({
  cache: avatars,
  // The cache key contains the server's address. Otherwise a server could show false avatars for people on
  // another server.
  key: `${connectionId} ${serverById(connectionId)?.address} ${uniqueId} ${avatarHash}`,
  fetch: async () =>
    urlOf(await request('connection:resolve-avatar', { connectionId, uniqueId, avatarHash })),
});

let isListening = false;

export function listenForChanges(): void {
  if (isListening) return;
  isListening = true;
  onEvent('icons:on-changed', ({ iconId }) => icons.renew((key) => key.startsWith(`${iconId} `)));
  // Loading a picture fails while the server is disconnected. So after each login, all missing pictures are
  // requested again.
  onLogin(() => [icons, avatars].forEach((cache) => cache.renew((_, url) => !url)));
}
