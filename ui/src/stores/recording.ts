import { errorText, onEvent, quietly, request } from '../backend/backend';
import { holdWindow } from '../backend/closing';
import type { RecordingState } from '../backend/voice';
import { say, t } from '../texts';
import { dismissNotice, openDialog, run, showNotice } from './dialogs';
import { connections, serverById, tabName } from './servers';
import { changeSettings, settings } from './settings';
import { Store } from './store';

// When the running recording began, and when it will be full. Both times are from `performance.now()`, which
// does not change if somebody sets the computer's clock.
export const recording = new Store<{ since: number; until: number } | null>(null);
let whenFull: ReturnType<typeof setTimeout> | undefined;

// The servers that were told about the recording. A recording contains the voices of people on all connected
// servers, so each server is told, also those that the user connects to later.
let told = new Set<string>();
function tellServers(): void {
  const isOn = recording.get() !== null;
  const live = connections.get().list.filter(({ state }) => state === 'connected');
  for (const { id } of live) {
    if (told.has(id) !== isOn) quietly(tellServer(id, isOn));
  }
  told = new Set(isOn ? live.map(({ id }) => id) : []);
}

// Tells a server whether the user is recording. Some servers refuse to show the recording to others. If the
// channel tree does not show it after 5 s, this function tries once more, and then warns the user.
const patience = 5_000; // ms
async function tellServer(id: string, isOn: boolean, isLast = false): Promise<void> {
  await request('connection:set-recording', { connectionId: id, recording: isOn });
  if (!isOn) return;
  await new Promise((resolve) => setTimeout(resolve, patience));
  const { list } = connections.get();
  const tab = list.find((each) => each.id === id && each.state === 'connected');
  const self = serverById(id)?.tree.self.get();
  if (!recording.get() || !tab || !self || self.flags.includes('recording')) return;
  if (!isLast) return tellServer(id, true, true);
  showNotice(t('recording.unseen', { server: tabName(tab, list) }), true);
}

// While a recording is only in memory, the window does not close before the program has asked the user. After
// a call of `letGo`, the window can close without this question. null = there is no such recording.
let letGo: (() => void) | null = null;
let loss = '';
let warning = 0;
export const wouldBeLost = (): string => (letGo ? loss : '');
function holdWhatWouldBeLost(state: RecordingState): void {
  if (!state.inMemoryOnly || !state.recording) dismissNotice(warning);
  loss = t('recording.inMemoryOnly', { reason: say(state.whyInMemory) });
  if (state.inMemoryOnly === (letGo !== null)) return;
  letGo?.();
  letGo = state.inMemoryOnly ? holdWindow() : null;
  if (letGo && state.recording)
    warning = showNotice(loss, true, {
      label: t('toolbar.stopRecording'),
      run: () => run(stopRecording()),
    });
}

function show(state: RecordingState): void {
  const { recording: isOn, seconds, mostSeconds } = state;
  holdWhatWouldBeLost(state);
  clearTimeout(whenFull);
  const since = performance.now() - seconds * 1000;
  const until = since + mostSeconds * 1000;
  recording.set(isOn ? { since, until } : null);
  if (isOn) whenFull = setTimeout(() => run(finish(true)), until - performance.now());
}

// Restores the state after the page was loaded: a recording may be running, or a finished one may not be
// stored yet.
export function findRecording(): void {
  recording.subscribe(tellServers);
  connections.subscribe(tellServers);
  onEvent('voice:on-recording-changed', show);
  quietly(
    request('voice:is-recording').then((state) => {
      show(state);
      if (state.waiting) askWhereTo(t('recording.left'));
    }),
  );
}

export async function startRecording(): Promise<void> {
  if (ending) return;
  const start = async () => show(await request('voice:start-recording'));
  if (await isWaiting()) return askWhereTo(storing > 0 ? t('recording.storing') : '');
  if (settings.get().recordingExplained) return start();
  openDialog({
    title: t('recording.ask'),
    text: t('recording.explain'),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('recording.start'),
        kind: 'primary',
        run: async () => {
          await start();
          changeSettings({ recordingExplained: true });
        },
      },
    ],
  });
}

export const stopRecording = (): Promise<void> => finish(false);

// This promise is pending while the program stops the recording and asks the user where to store it. A second
// click on "stop" has no effect during that time.
let ending: Promise<void> | null = null;
const end = (work: () => Promise<void>): Promise<void> =>
  (ending ??= work().finally(() => void (ending = null)));

const finish = (isFull: boolean): Promise<void> =>
  end(async () => {
    const state = await request('voice:finish-recording');
    show(state);
    if (!state.waiting) return void showNotice(t('recording.empty'));
    if (isFull) return askWhereTo(t('recording.full'));
    await store();
  });

let storing = 0;

// Whether there is a finished recording that is not stored yet. The user may have stored or discarded it in
// another window.
const isWaiting = async () => (await request('voice:is-recording')).waiting;

async function store(): Promise<void> {
  if (!(await isWaiting())) return;
  // The local time for the file name, as "2026-12-28-15-04-05". The Swedish format is "2026-12-28 15:04:05",
  // so only the space and the colons have to be replaced.
  const now = new Date().toLocaleString('sv').slice(0, 19).replace(/[ :]/g, '-');
  try {
    const path = await request('app:show-save-dialog', {
      title: t('recording.save'),
      defaultPath: `Talvori-KQ-${now}.wav`,
    });
    if (!(await isWaiting())) return;
    if (!path) return askWhereTo();
    // Storing the recording may take long or hang, so do not wait for it. The user can choose another folder
    // in the meantime.
    ++storing;
    request('voice:store-recording', { path })
      .finally(() => --storing)
      .catch((error) => askWhereTo(errorText(error)));
  } catch (error) {
    askWhereTo(errorText(error));
  }
}

// Asks what to do with a finished recording. If the user closes this dialog without an answer, it opens
// again.
function askWhereTo(reason = ''): void {
  openDialog({
    title: t('recording.waiting'),
    text: reason,
    isUnasked: true,
    // If the user closes this dialog without an answer, it opens again, unless the recording is being stored.
    // In that case, it only opens again if storing fails.
    dismissed: () => run(isWaiting().then((waits) => void (waits && storing === 0 && askWhereTo(reason)))),
    buttons: [
      {
        label: t('recording.discard'),
        kind: 'danger',
        run: async () => {
          if (await isWaiting()) await request('voice:stop-recording', { discard: true });
        },
      },
      { label: t('recording.save'), kind: 'primary', run: () => void end(store) },
    ],
  });
}
