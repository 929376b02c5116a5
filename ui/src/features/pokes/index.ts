import { onEvent, request } from '../../backend/backend';
import { announce, dialogs, run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { askPoke } from './askPoke';
import type { Poke } from './channels';

// The window of pokes lies above all others, and whoever pokes chooses the moment: it must not cover what the user has
// to read before he answers.
const waiting: Poke[] = [];
const mostWaiting = 50;

function showPokes(): void {
  if (dialogs.get().length > 0) return;
  for (const poke of waiting.splice(0)) run(request('app:open-poke-received-window', poke));
}

export const pokes: Feature = {
  windows: { 'poke-received': () => import('./PokeWindow') },
  menus: {
    people: (server, [person, ...others]) =>
      person && others.length === 0 ? [{ label: t('context.poke'), run: () => askPoke(server, person) }] : [],
  },
  parts: () => import('./parts'),
  start() {
    onEvent('connection:on-poke', (poke) => {
      announce(`${t('poke.receivedTitle')}: ${poke.invokerName}. ${poke.message}`);
      waiting.push(poke);
      waiting.splice(0, waiting.length - mostWaiting);
      showPokes();
    });
    dialogs.subscribe(showPokes);
  },
};
