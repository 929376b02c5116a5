import { say, t, type Words } from '../texts';
import type { Events, Requests, WindowCommands } from './channels';

export interface EventRecord {
  channel: string;
  args: unknown[];
}

// The page's door to the backend, put there by the program before any script of ours runs.
export interface Door {
  label: string; // of its window, once `named` is settled: a page may wait for one
  named: Promise<string>; // with the route that the window opened for
  hasGraphicsCard?: boolean; // without one, each picture of a movement costs as much as drawing the window
  popouts: string; // the address of an empty window that the page may draw into
  readOut?(text: string): void; // while a screen reader runs: it says what happens beside what the user is doing
  lastAccent(): Promise<string>; // of the keys that wait for a letter the one that was let go last; '' = none
  drawn(): void; // the window may be seen
  closeBy(close: (() => void) | null): void; // what the desktop does instead of closing the window; null = it closes it
  ipc(channel: string, payload: unknown): Promise<unknown>;
  on(listener: (event: EventRecord) => void): () => void;
  shell(command: string, args: unknown): Promise<unknown>;
}

declare global {
  interface Window {
    kq: Door;
  }
}

// What a request of the backend fails with. Pages that act on a reason ask for its kind.
export interface Failure extends Error {
  words: Words; // for people; the message says the same in German
  kind: string; // as the backend names it: 'password'; '' = there are only words
}

type Payload<C extends keyof Requests> = Requests[C][0] extends null ? [] : [payload: Requests[C][0]];

export function request<C extends keyof Requests>(
  channel: C,
  ...[payload]: Payload<C>
): Promise<Requests[C][1]> {
  const asked = ahead.size > 0 && takeAhead(keyOf(channel, payload));
  if (asked) return asked as Promise<Requests[C][1]>;
  const answer = window.kq.ipc(channel, payload ?? null) as Promise<Requests[C][1]>;
  unanswered.add(answer);
  const forget = () => void unanswered.delete(answer);
  answer.then(forget, forget);
  return answer;
}

const ahead = new Map<string, Promise<unknown>>();
const keyOf = (...call: unknown[]) => JSON.stringify(call);

function takeAhead(key: string): Promise<unknown> | undefined {
  const answer = ahead.get(key);
  ahead.delete(key);
  return answer;
}

// What a window shows first, asked while its code is still on the way: who asks the same soon after gets this answer.
export function askAhead<C extends keyof Requests>(channel: C, ...payload: Payload<C>): void {
  const key = keyOf(channel, payload[0]);
  const answer = request(channel, ...payload);
  answer.catch(() => {}); // whoever takes it hears of that
  ahead.set(key, answer);
  setTimeout(() => ahead.delete(key), 1000);
}

const unanswered = new Set<Promise<unknown>>();

// For all that has been asked until now.
export const answers = (): Promise<unknown> => Promise.allSettled(unanswered);

// The same, and for what the answers lead to, but no longer than so many milliseconds.
export async function answersWithin(patience: number): Promise<void> {
  let isOver = false;
  const end = new Promise<void>((over) => setTimeout(over, patience)).then(() => void (isOver = true));
  while (unanswered.size > 0 && !isOver) await Promise.race([answers(), end]);
}

// For work whose failure the user need not hear of; the log still gets to know.
export function quietly(work: Promise<unknown>): void {
  work.catch((error: unknown) => console.warn(errorText(error)));
}

export function send<C extends keyof Requests>(channel: C, ...payload: Payload<C>): void {
  request(channel, ...payload).catch((error: unknown) => console.warn(channel, errorText(error)));
}

type Listener = (value: never) => void;
const listeners = new Map<string, Set<Listener>>();
let held: EventRecord[] | null = null;

const tell = ({ channel, args }: EventRecord) =>
  listeners.get(channel)?.forEach((each) => each(args[0] as never));

// What happens while a window is made waits until all of it listens: servers may be connected before there is a page.
export function holdEvents(): void {
  held = [];
}
export function releaseEvents(): void {
  const missed = held ?? [];
  held = null;
  missed.forEach(tell);
}

export function onEvent<E extends keyof Events>(event: E, listener: (value: Events[E]) => void): () => void {
  if (listeners.size === 0) window.kq.on((record) => void (held ? held.push(record) : tell(record)));
  const those = listeners.get(event) ?? new Set();
  listeners.set(event, those.add(listener));
  return () => those.delete(listener);
}

export function tellWindow<C extends keyof WindowCommands>(
  command: C,
  ...[args]: WindowCommands[C] extends null ? [] : [args: WindowCommands[C]]
): void {
  window.kq.shell(command, args ?? {}).catch((error: unknown) => console.warn(command, errorText(error)));
}

export function errorKind(error: unknown): string {
  return (error as Partial<Failure> | null)?.kind ?? '';
}

export function errorWords(error: unknown): Words {
  if (!(error instanceof Error)) return String(error);
  return (error as Partial<Failure>).words ?? error.message;
}

export const errorText = (error: unknown): string => say(errorWords(error));

// What changes something on a server: without its answer nobody knows whether it has.
export const isOutcomeUnknown = (error: unknown): boolean =>
  ['silence', 'unanswered'].includes(errorKind(error));

export function outcomeText(error: unknown): string {
  return isOutcomeUnknown(error) ? `${errorText(error)}. ${t('outcome.unknown')}` : errorText(error);
}
