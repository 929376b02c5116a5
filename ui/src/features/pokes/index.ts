import { onEvent, request, send } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { askPoke } from './askPoke';

export const pokes: Feature = {
  windows: { 'poke-received': () => import('./PokeWindow') },
  menus: {
    people: (server, [person, ...others]) =>
      person && others.length === 0 ? [{ label: t('context.poke'), run: () => askPoke(server, person) }] : [],
  },
  parts: () => import('./parts'),
  start() {
    onEvent('connection:on-poke', (poke) => run(request('app:open-poke-received-window', poke)));
    send('app:prewarm-poke-window');
  },
};
