import { say, t, type Words } from '../texts';
import type { Events, Requests, WindowCommands } from './channels';

export interface EventRecord {
  channel: string;
  args: unknown[];
}

// The page's connection to the backend. The program adds it to the page before any script of ours runs.
export interface Door {
  label: string; // the window's name; a preloaded page has no window yet, and gets the name later
  named: Promise<string>; // resolves with the page's route, as soon as the page has a window
  // Without a graphics card the page shows no animations, because each frame would cost as much as drawing
  // the whole window.
  hasGraphicsCard?: boolean;
  popouts: string; // `window.open` with this URL opens an empty window, into which this page can draw
  readOut?(text: string): void; // makes the screen reader read a text; undefined if none is running
  lastAccent(): Promise<string>; // the accent key (dead key) that was released last; '' = none
  drawn(): void; // the page calls this after its first drawing, so that the program can show its window
  // Sets a function that is called when the desktop wants to close the window. The window then stays open
  // until the page closes it. null = the desktop can close the window at once.
  closeBy(close: (() => void) | null): void;
  ipc(channel: string, payload: unknown): Promise<unknown>;
  on(listener: (event: EventRecord) => void): () => void;
  shell(command: string, args: unknown): Promise<unknown>;
}

declare global {
  interface Window {
    kq: Door;
  }
}

// The error with which a request to the backend fails. Pages that act on a certain reason compare its `kind`.
export interface Failure extends Error {
  words: Words; // the error's text, in a form that can be translated; `message` is the text in German
  kind: string; // a short name for the reason, like 'password'; '' if the reason has no name
}

type Payload<C extends keyof Requests> = Requests[C][0] extends null ? [] : [payload: Requests[C][0]];

export function request<C extends keyof Requests>(
  channel: C,
  ...[payload]: Payload<C>
): Promise<Requests[C][1]> {
  const asked = prefetched.size > 0 && takePrefetched(keyOf(channel, payload));
  if (asked) return asked as Promise<Requests[C][1]>;
  const answer = window.kq.ipc(channel, payload ?? null) as Promise<Requests[C][1]>;
  unanswered.add(answer);
  const forget = () => void unanswered.delete(answer);
  answer.then(forget, forget);
  return answer;
}

const prefetched = new Map<string, Promise<unknown>>();
const keyOf = (...call: unknown[]) => JSON.stringify(call);

function takePrefetched(key: string): Promise<unknown> | undefined {
  const answer = prefetched.get(key);
  prefetched.delete(key);
  return answer;
}

// Preloads data: sends a window's first request while the window's code is still loading. If the window sends
// the same request within a second, it gets this answer.
export function prefetch<C extends keyof Requests>(channel: C, ...payload: Payload<C>): void {
  const key = keyOf(channel, payload[0]);
  const answer = request(channel, ...payload);
  answer.catch(() => {}); // avoids an "unhandled rejection"; the caller of `request` still gets the error
  prefetched.set(key, answer);
  setTimeout(() => prefetched.delete(key), 1000);
}

const unanswered = new Set<Promise<unknown>>();

// Resolves once all requests that are running now have an answer.
export const answers = (): Promise<unknown> => Promise.allSettled(unanswered);

// Waits until all requests have an answer, but at most `patience` ms. If an answer causes new requests, it
// waits for them, too.
export async function answersWithin(patience: number): Promise<void> {
  let isOver = false;
  const end = new Promise<void>((over) => setTimeout(over, patience)).then(() => void (isOver = true));
  while (unanswered.size > 0 && !isOver) await Promise.race([answers(), end]);
}

// For work whose failure the user does not have to know about. It is only logged.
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

// Queues events until all components of a new window have subscribed. The backend may send events before
// that, because servers can be connected already.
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

// Whether a request has failed without an answer from the server. The server may have carried it out or not.
export const isOutcomeUnknown = (error: unknown): boolean =>
  ['silence', 'unanswered'].includes(errorKind(error));

export function outcomeText(error: unknown): string {
  return isOutcomeUnknown(error) ? `${errorText(error)}. ${t('outcome.unknown')}` : errorText(error);
}
