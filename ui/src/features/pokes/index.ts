import { callUser } from '../../actions/desktopNotice';
import { bindingLabel } from '../../actions/hotkeys';
import { onEvent, quietly, request } from '../../backend/backend';
import { announce, dialogs, dismissNotice, run, showNotice } from '../../stores/dialogs';
import { watchCrowds } from '../../stores/watchCrowds';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { askPoke } from './askPoke';
import type { Poke } from './channels';
import { spokenPoke } from './spokenPoke';

// Pokes that arrived while a dialog was open. The window with pokes is always on top and would cover the
// dialog, so it opens after the dialog is closed.
const waiting: Poke[] = [];
const mostWaiting = 50;

function showPokes(): void {
  if (dialogs.get().length > 0) return;
  for (const poke of waiting.splice(0)) run(request('app:open-poke-received-window', poke));
}

const keys = 'ctrl+p';

// Closes the notice about new pokes. There is only one notice for all pokes, so that somebody who pokes again
// and again cannot fill the screen.
let endTelling = () => {};

function forgetPokes(): void {
  endTelling();
  endTelling = () => {};
}

function goToPokes(): void {
  forgetPokes();
  run(request('app:go-to-pokes'));
}

async function tellPoke({ invokerName }: Poke): Promise<void> {
  endTelling();
  const text = t('log.pokeReceivedEmpty', { name: invokerName });
  const own = showNotice(text, false, { label: t('common.open'), run: goToPokes });
  let notice: Notification | null = null;
  const end = () => {
    dismissNotice(own);
    notice?.close();
  };
  endTelling = end;
  notice = await callUser(invokerName, t('poke.receivedTitle'));
  if (notice) notice.onclick = goToPokes;
  if (endTelling !== end) end();
}

export const pokes: Feature = {
  windows: { 'poke-received': () => import('./PokeWindow') },
  menus: {
    people: (server, [person, ...others]) =>
      person && others.length === 0 ? [{ label: t('context.poke'), run: () => askPoke(server, person) }] : [],
    // This menu entry opens the window with pokes. That window is always on top, and on some desktops Alt+Tab
    // does not reach such windows.
    self: () => [{ label: t('menu.pokes'), keys, run: goToPokes }],
  },
  parts: () => import('./parts'),
  start() {
    const isTooMuch = watchCrowds();
    onEvent('connection:on-poke', (poke) => {
      // If somebody pokes again and again, screen readers only read out the first pokes.
      if (!isTooMuch(poke.invokerUid || `${poke.connectionId} ${poke.invokerId}`)) {
        announce(spokenPoke(poke));
        announce(`${bindingLabel(keys, '+')}: ${t('menu.pokes')}`);
      }
      waiting.push(poke);
      waiting.splice(0, waiting.length - mostWaiting);
      showPokes();
    });
    dialogs.subscribe(showPokes);
    onEvent('app:on-poke-waits', (poke) => quietly(tellPoke(poke)));
    onEvent('app:on-poke-received-updated', (pokes) => pokes.length === 0 && forgetPokes());
  },
};
