import '../backend/files';
import { errorKind, errorText, onEvent } from '../backend/backend';
import { seesPage } from './dialogs';
import { runThrottled } from './runThrottled';
import { Store } from './store';
import { say } from '../texts';
import type { TransferProgress } from '../backend/files';

export interface Transfer {
  key: string;
  direction: 'upload' | 'download';
  name: string;
  path: string;
  status: 'waiting' | 'running' | 'finished' | 'error';
  error: string;
  done: number; // bytes
  total: number;
  began: number;
  ended: number;
  samples: { at: number; done: number }[]; // of the last seconds
  connectionId?: string; // undefined until the backend's first event
  isRefusedWithOthers?: boolean; // the user is told about one of these files only
}

type Wish = Pick<Transfer, 'direction' | 'name' | 'path'>;

// The data that `pace` needs to calculate the speed of a transfer.
export type Amounts = Pick<Transfer, 'done' | 'total' | 'samples'>;

const sampled = 5_000; // milliseconds; older samples are not used to calculate the speed
export const addSample = (samples: Transfer['samples'], at: number, done: number): Transfer['samples'] => [
  ...samples.filter((each) => at - each.at < sampled),
  { at, done },
];

const kept = 100;

// The files that are being transferred and those that were, the latest first.
export class Transfers {
  readonly list = new Store<Transfer[]>([]);
  passed = 0; // bytes of the finished transfers; 0 again once no transfer is running
  latestEnded?: TransferProgress;
  private nextKey = 1;

  constructor(private readonly now = Date.now) {}

  take(progress: TransferProgress): void {
    const { id, direction, name, path, status, bytesTransferred: done, totalBytes: total } = progress;
    const at = this.now();
    const known = this.list.get().find(({ key }) => key === `${id}`);
    const isOver = status === 'finished' || status === 'error';
    if (isOver) this.latestEnded = progress;
    // When the user starts a transfer, `carryOut` adds a temporary entry to the list. The backend's first
    // event about this transfer replaces the temporary entry. That entry may already show an error, if the
    // answer to the request came before the event.
    const own = (each: Transfer) =>
      each.key.startsWith('own') && each.direction === direction && each.path === path;
    const before = known ? undefined : this.list.get().filter(own).at(-1);
    if (before) this.remove((each) => each === before);
    if (status === 'taken' || progress.kind === 'stopped') return this.remove((each) => each === known);
    this.put({
      key: `${id}`,
      direction,
      name,
      path,
      status,
      error: say(progress.words ?? ''),
      done,
      total,
      began: known && known.status !== 'waiting' ? known.began : at,
      ended: isOver ? at : 0,
      samples: isOver ? [] : addSample(known?.samples ?? [], at, done),
      connectionId: progress.connectionId,
      isRefusedWithOthers: progress.kind === 'refused-with-others',
    });
  }

  // Starts a transfer and adds an entry that shows it as waiting. If the backend refuses the transfer at
  // once, it sends no event, so this function shows the error. Returns the error, or null.
  async carryOut(wish: Wish, run: () => Promise<unknown>): Promise<unknown> {
    const began = this.now();
    const entry: Transfer = {
      ...wish,
      key: `own ${this.nextKey++}`,
      status: 'waiting',
      error: '',
      done: 0,
      total: 0,
      began,
      ended: 0,
      samples: [],
    };
    const isOwn = ({ key }: Transfer) => key === entry.key;
    this.put(entry);
    try {
      await run();
      this.remove(isOwn);
      return null;
    } catch (error) {
      const isTold = !this.list.get().some(isOwn);
      if (errorKind(error) === 'file-exists')
        // The file already exists. The page asks the user whether to replace it, so the list shows no error.
        this.remove(isOwn);
      else if (!isTold) this.put({ ...entry, status: 'error', error: errorText(error), ended: this.now() });
      return error;
    }
  }

  clear(): void {
    this.remove(({ ended }) => ended > 0);
  }

  private put(transfer: Transfer): void {
    const list = this.list.get();
    const at = list.findIndex(({ key }) => key === transfer.key);
    const next = at < 0 ? [transfer, ...list] : list.map((each, i) => (i === at ? transfer : each));
    if (list.every(({ ended }) => ended > 0)) this.passed = 0;
    if (transfer.ended > 0 && !list[at]?.ended) this.passed += transfer.total;
    this.list.set(next.filter(({ ended, status }, i) => ended === 0 || status === 'error' || i < kept));
  }

  private remove(isMeant: (transfer: Transfer) => boolean): void {
    this.list.set(this.list.get().filter((each) => !isMeant(each)));
  }
}

// Bytes per second, and the seconds that are left; null while too little is known.
export function pace({ samples, done, total }: Amounts, now: number): { speed: number; left: number } | null {
  const [first] = samples;
  const elapsed = first ? (now - first.at) / 1000 : 0;
  if (!first || elapsed < 1 || done === first.done) return null;
  const speed = (done - first.done) / elapsed;
  return { speed, left: (total - done) / speed };
}

export const transfers = new Transfers();

// Whether files are waiting for their turn behind the one that has just arrived. Until the last ones have begun,
// the files that arrive are not announced: somebody who uploads hundreds of photos would hear nothing else for
// minutes. An older file may wait for ever, for example on a network share that does not respond. Files that go the
// other way, or to another server, have nothing to do with the one that has arrived.
export const areFilesWaiting = (): boolean =>
  transfers.list.get().some((each) => each.status === 'waiting' && isBehind(each, transfers.latestEnded));

const isBehind = (each: Transfer, ended?: TransferProgress): boolean =>
  ended !== undefined &&
  Number(each.key) > ended.id &&
  each.direction === ended.direction &&
  each.connectionId === ended.connectionId;

type TellEnd = (transfer: Transfer, isMissed: boolean) => void;

let isListening = false;

// Calls `ended` for each transfer that has failed, or has finished while no others were waiting. The argument
// `isMissed` is true if the transfer took long and the user does not see the page now.
export function followTransfers(ended: TellEnd): void {
  if (isListening) return;
  isListening = true;
  for (const event of [
    'connection:on-file-transfer-waiting',
    'connection:on-file-transfer-progress',
  ] as const)
    onEvent(event, (progress) => runThrottled(() => transfers.take(progress)));
  noticeEnds(ended);
}

// The progress of all transfers together; `share` is from 0 to 1. `passed` is the number of bytes in the
// finished transfers. They are included, so that the progress does not jump back when a transfer has
// finished.
export function summary(
  list: Transfer[],
  passed: number,
  now: number,
): { share: number; speed: number; failures: number } {
  const open = list.filter(({ ended }) => ended === 0);
  const sum = (value: (transfer: Transfer) => number) => open.reduce((all, each) => all + value(each), 0);
  return {
    share: (passed + sum(({ done }) => done)) / Math.max(1, passed + sum(({ total }) => total)),
    speed: sum((each) => pace(each, now)?.speed ?? 0),
    failures: list.filter(({ status }) => status === 'error').length,
  };
}

const long = 10_000; // milliseconds; when a longer transfer ends, users who do not see the page are told

function noticeEnds(tell: TellEnd): void {
  const told = new Set<string>();
  transfers.list.subscribe(() => {
    for (const transfer of transfers.list.get()) {
      const { key, began, ended, status } = transfer;
      if (ended === 0 || told.has(key)) continue;
      told.add(key);
      if (transfer.isRefusedWithOthers || (status === 'finished' && areFilesWaiting())) continue;
      tell(transfer, ended - began >= long && !seesPage());
    }
  });
}
