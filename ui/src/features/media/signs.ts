import { send } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { activateServer, type Server, serverAt } from '../../stores/servers';
import { Store } from '../../stores/store';
import type { Video } from './channels';
import { askWhatToShow } from './PickSource';
import { type Share, shares, stop, stopSound, viewers } from './shares';

// The tree may stand in a window of its own, with the user's voice below it. Pictures travel through the main window
// alone: there he is asked what he wants to show, and both say what goes out.

// What is said of each.
export interface Sign {
  connectionId: string;
  video: Video;
  name: string;
  hasSound: boolean;
  isHidden: boolean;
  count: number; // how many watch it
  names: string; // and who, when that is known
}
type Word =
  | { ask: string; address: string } // the connection to show something on
  | { signs: Sign[] }
  | { end: Sign; onlySound: boolean }
  | 'what is shown?';

export const signs = new Store<Sign[]>([]);
const windows = new BroadcastChannel('shares');
const isMain = () => window.kq.label === 'main';

function signOf({ server, video, name, sound, isHidden = false }: Share): Sign {
  const watching = viewers.get().find((each) => each.server === server);
  const count = watching?.[video] ?? 0;
  // Some of them may only watch the user's other video.
  const names = watching?.names.length === count ? watching.names.join(', ') : '';
  return { connectionId: server.id, video, name, hasSound: sound !== null, isHidden, count, names };
}

export const shareOf = ({ connectionId, video }: Sign): Share | undefined =>
  shares.get().find((share) => share.server.id === connectionId && share.video === video);

// In the main window.
export function startSigns(): void {
  const tell = () => {
    signs.set(shares.get().map(signOf));
    windows.postMessage({ signs: signs.get() } satisfies Word);
  };
  shares.subscribe(tell);
  viewers.subscribe(tell);
  windows.onmessage = ({ data: word }: MessageEvent<Word>) => {
    if (word === 'what is shown?') return tell();
    if ('end' in word) return end(word.end, word.onlySound);
    if (!('ask' in word)) return;
    const server = serverAt(word.ask, word.address);
    if (server) run(activateServer(server.id).then(() => askWhatToShow(server)));
    send('app:focus-main-window');
  };
  tell();
}

// In the other window.
export function followSigns(): void {
  if (isMain()) return;
  windows.onmessage = ({ data: word }: MessageEvent<Word>) => {
    if (typeof word === 'object' && 'signs' in word) signs.set(word.signs);
  };
  windows.postMessage('what is shown?' satisfies Word);
}

export function show(server: Server): void {
  if (isMain()) askWhatToShow(server);
  else windows.postMessage({ ask: server.id, address: server.address } satisfies Word);
}

export function end(sign: Sign, onlySound = false): void {
  if (!isMain()) return windows.postMessage({ end: sign, onlySound } satisfies Word);
  const share = shareOf(sign);
  if (share) (onlySound ? stopSound : stop)(share);
}
