import { send } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { activateServer, type Server, serverAt } from '../../stores/servers';
import { Store } from '../../stores/store';
import type { Video } from './channels';
import { askWhatToShow } from './PickSource';
import { type Share, shares, stop, stopSound, viewers } from './shares';

// The channel tree may be in its own window, together with the user's voice controls. That window also shows
// what the user is sharing. Only the main window sends and receives streams, so it tells the other window
// about the shares.

// The data about a share that both windows show.
export interface ShareSummary {
  connectionId: string;
  video: Video;
  name: string;
  hasSound: boolean;
  isHidden: boolean;
  count: number; // number of people who watch the share
  names: string; // the names of the viewers; '' = unknown
}
type Word =
  | { ask: string; address: string } // the user wants to choose what to share on this server
  | { signs: ShareSummary[] }
  | { end: ShareSummary; onlySound: boolean }
  | 'what is shown?';

export const shareSummaries = new Store<ShareSummary[]>([]);
const windows = new BroadcastChannel('shares');
const isMain = () => window.kq.label === 'main';

function summaryOf({ server, video, name, sound, isHidden = false }: Share): ShareSummary {
  const watching = viewers.get().find((each) => each.server === server);
  const count = watching?.[video] ?? 0;
  // The server sends one list with the names of all people who watch the user's screen or camera. If some of
  // them watch only the other video, the page cannot tell which ones, and shows no names.
  const names = watching?.names.length === count ? watching.names.join(', ') : '';
  return { connectionId: server.id, video, name, hasSound: sound !== null, isHidden, count, names };
}

export const shareOf = ({ connectionId, video }: ShareSummary): Share | undefined =>
  shares.get().find((share) => share.server.id === connectionId && share.video === video);

// For the main window: sends the list of shares to the window of the channel tree, and handles its requests.
export function publishShares(): void {
  const tell = () => {
    shareSummaries.set(shares.get().map(summaryOf));
    windows.postMessage({ signs: shareSummaries.get() } satisfies Word);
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

// For the separate window of the channel tree: receives the list of shares from the main window.
export function followShares(): void {
  if (isMain()) return;
  windows.onmessage = ({ data: word }: MessageEvent<Word>) => {
    if (typeof word === 'object' && 'signs' in word) shareSummaries.set(word.signs);
  };
  windows.postMessage('what is shown?' satisfies Word);
}

export function openShareDialog(server: Server): void {
  if (isMain()) askWhatToShow(server);
  else windows.postMessage({ ask: server.id, address: server.address } satisfies Word);
}

export function end(summary: ShareSummary, onlySound = false): void {
  if (!isMain()) return windows.postMessage({ end: summary, onlySound } satisfies Word);
  const share = shareOf(summary);
  if (share) (onlySound ? stopSound : stop)(share);
}
