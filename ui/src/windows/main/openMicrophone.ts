import { clickSoundKey } from '../../actions/hotkeys';
import { onEvent, quietly, request, send } from '../../backend/backend';
import { dismissNotice, run, showNotice } from '../../stores/dialogs';
import { onLetTalk } from '../../stores/letTalk';
import { connections, tabName } from '../../stores/servers';
import { voice } from '../../stores/voice';
import { t } from '../../texts';

const patience = 3000; // ms until a window appears, or until a server hears the user again after a reconnect
const forgotten = 10 * 60_000; // ms without a server, after which users have forgotten their microphone

const whoHears = () => connections.get().list.find(({ id }) => id === voice.get()?.microphoneConnectionId);

// Shows a notification that others hear the user. It appears even if the window has the focus or flashes,
// since that does not mean that anybody looks at it.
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

// ms between two notifications, unless the user has seen the last one: a server could cause many by letting
// the user talk again and again
const pause = 60_000;
let toldAt = -Infinity;
async function tellOfLeave(): Promise<void> {
  if (Date.now() - toldAt < pause) return;
  toldAt = Date.now();
  window.addEventListener('focus', () => (toldAt = -Infinity), { once: true });
  await tellUntilSeen();
}

// Waits until the window gets the focus. A visible window may still be behind others.
const untilSeen = () =>
  new Promise<void>((resolve) => window.addEventListener('focus', () => resolve(), { once: true }));

async function tellUntilSeen(): Promise<void> {
  const seen = untilSeen();
  const notice = await tell();
  void seen.then(() => notice?.close());
}

// Users may think that the program has ended when they close its window.
export async function tellAfterHiding(): Promise<void> {
  if (!voice.get()?.pushToTalk) await tellUntilSeen();
}

export function tellOpenMicrophone(): void {
  tellAfterStart();
  tellAfterAbsence();
  tellAfterSleep();
  onLetTalk(() => quietly(tellOfLeave()));
}

// If the program starts at login and connects by itself, others may hear the user before they have seen a
// window.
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

// Others may also hear the user unexpectedly when the network is back after a night.
function tellAfterAbsence(): void {
  // when each server was last connected, by a clock that also counts while the computer sleeps
  const there = new Map<string, number>();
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
    // after a sleep it takes a moment until the connection turns out to be dead
    if (!isBack) there.set(id, last);
    if (whoHears()?.id !== id || voice.get()?.pushToTalk) return;
    await tellUntilSeen();
  }
}

// After a sleep the microphone is closed: a user who opens the laptop in the morning must not be heard before
// they want to be.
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
