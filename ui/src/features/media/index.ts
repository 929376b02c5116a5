import { quietly } from '../../backend/backend';
import { clientIdOf } from '../../actions/people';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';

type Watching = typeof import('./start');
// the code for watching streams; null in all windows except the main window
let watching: Watching | null = null;

export const media: Feature = {
  menus: {
    people(server, [person, ...others]) {
      if (!watching || !person || others.length > 0) return [];
      const { broadcastsOf, isWatched, watch } = watching;
      const id = clientIdOf(server, person);
      return broadcastsOf(server)
        .get()
        .filter((broadcast) => broadcast.clientId === id && !isWatched(server, broadcast))
        .map((broadcast) => ({
          label: t(broadcast.type === 1 ? 'media.watchScreen' : 'media.watchCamera'),
          run: () => run(watch(server, broadcast)),
        }));
    },
  },
  parts: () => import('./parts'),
  goesAlong: (server) => watching?.shownOn(server).map((video) => t(`media.goesAlong.${video}`)) ?? [],
  // Only the main window sends and receives streams.
  start() {
    quietly(import('./start').then((started) => void (watching = started)));
  },
};
