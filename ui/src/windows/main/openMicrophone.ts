import { clickSoundKey } from '../../actions/hotkeys';
import { onEvent, quietly, request, send } from '../../backend/backend';
import { dismissNotice, run, showNotice } from '../../stores/dialogs';
import { onLetTalk } from '../../stores/letTalk';
import { connections, tabName } from '../../stores/servers';
import { voice } from '../../stores/voice';
import { t } from '../../texts';

const patience = 3000; // ms that a window may take to show, or a server that is back to hear him
const forgotten = 10 * 60_000; // ms without a server, after which nobody thinks of his microphone

const whoHears = () => connections.get().list.find(({ id }) => id === voice.get()?.microphoneConnectionId);

// Others hear the room: that the window has the focus, or flashes, does not say that somebody looks at it.
async function tell(): Promise<Notification | null> {
  const server = whoHears();
  if (!server) return null;
  send('app:flash-frame');
  await Notification.requestPermission();
  const body = t('voice.elsewhereNamed', { server: tabName(server) });
  const notice = new Notification(t('voice.status.open'), { body });
  notice.onclick = () => run(request('app:focus-main-window'));
  return notice;
}

const pause = 60_000; // ms, unless he has seen the last one: a server may let him talk again and again
let toldAt = -Infinity;
async function tellOfLeave(): Promise<void> {
  if (Date.now() - toldAt < pause) return;
  toldAt = Date.now();
  window.addEventListener('focus', () => (toldAt = -Infinity), { once: true });
  await tellUntilSeen();
}

// A window in sight may lie behind others.
const untilSeen = () =>
  new Promise<void>((resolve) => window.addEventListener('focus', () => resolve(), { once: true }));

async function tellUntilSeen(): Promise<void> {
  const seen = untilSeen();
  const notice = await tell();
  void seen.then(() => notice?.close());
}

// Users may take the program for ended when they close its window.
export async function tellAfterHiding(): Promise<void> {
  if (!voice.get()?.pushToTalk) await tellUntilSeen();
}

export function tellOpenMicrophone(): void {
  tellAfterStart();
  tellAfterAbsence();
  tellAfterSleep();
  onLetTalk(() => quietly(tellOfLeave()));
}

// Who starts the program at login, and lets it connect by itself, may be heard before he has seen a window.
function tellAfterStart(): void {
  if (document.hasFocus()) return;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const forget = voice.subscribe(() => {
    if (voice.get()?.microphoneConnectionId) timer ??= setTimeout(() => quietly(tellOnce()), patience);
  });
  const hasSeen = untilSeen();
  void hasSeen.then(() => {
    forget();
    clearTimeout(timer);
  });
  async function tellOnce(): Promise<void> {
    timer = undefined;
    if (!whoHears() || voice.get()?.pushToTalk) return;
    forget();
    const notice = await tell();
    void hasSeen.then(() => notice?.close());
  }
}

// So may who has the network back after a night.
function tellAfterAbsence(): void {
  const there = new Map<string, number>(); // when each server was, by the clock that goes on while the machine sleeps
  const look = () => {
    const now = Date.now();
    for (const { id, state } of connections.get().list) {
      const last = there.get(id) ?? now;
      if (state === 'connected' || !there.has(id)) there.set(id, now);
      if (state === 'connected' && now - last > forgotten)
        setTimeout(() => quietly(tellIfHeard(id, last)), patience);
    }
  };
  connections.subscribe(look);
  setInterval(look, forgotten / 10);
  async function tellIfHeard(id: string, last: number): Promise<void> {
    const isBack = connections.get().list.some((each) => each.id === id && each.state === 'connected');
    if (!isBack) there.set(id, last); // after a sleep it takes a moment to turn out that the line is dead
    if (whoHears()?.id !== id || voice.get()?.pushToTalk) return;
    await tellUntilSeen();
  }
}

// Whoever opens his laptop in the morning is not heard before he wants to be.
function tellAfterSleep(): void {
  onEvent('voice:on-closed-after-sleep', () => {
    const notice = showNotice(t('voice.closedAfterSleep'), false, {
      label: t('voice.unmute'),
      run: () => run(clickSoundKey('microphone-toggle')),
    });
    const forget = voice.subscribe(() => {
      if (voice.get()?.muted) return;
      forget();
      dismissNotice(notice);
    });
  });
}
