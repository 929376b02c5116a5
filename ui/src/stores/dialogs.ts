import type { ReactNode } from 'react';
import { errorKind, errorText, request } from '../backend/backend';
import { t } from '../texts';
import { Store } from './store';

export interface DialogButton {
  label: string;
  kind?: 'primary' | 'danger';
  // Does not close the dialog before it has succeeded; a failure is shown in it.
  run?: (input: string) => unknown;
}

// A question or a message inside the window.
export interface DialogRequest {
  title: string;
  text?: string;
  hasMarkup?: boolean; // the text is what a server says to everybody
  facts?: [label: string, value: string][]; // a row for each; the last one counts most
  about?: ReactNode; // the same in a form of its own
  input?: {
    label: string;
    initial?: string;
    type?: 'text' | 'password';
    required?: boolean;
    maxLength?: number;
    isFileName?: boolean; // its ending is not marked: what is typed next leaves it
  };
  content?: ReactNode; // fields of its own, which keep what is entered in a store
  buttons: DialogButton[];
  isPlain?: boolean; // safety hangs on its words: no theme is worn and no plugin's window above meanwhile
  isUnasked?: boolean; // comes by itself, and takes no click and no key in its first second
  followsKey?: boolean; // somebody was typing until now: the next Enter must not answer it
  isShownOnce?: boolean; // what it says is gone with it, so only its buttons close it
  dismissed?: () => void; // closed without any of the buttons
}

export type OpenDialog = DialogRequest & { key: number };
export const dialogs = new Store<OpenDialog[]>([]);
let nextKey = 1;

export const hasPlainQuestion = () => dialogs.get().some(({ isPlain }) => isPlain);

// The function tells whether it is still open.
export function openDialog(dialog: DialogRequest): () => boolean {
  const opened = { ...dialog, key: nextKey++ };
  dialogs.set([...dialogs.get(), opened]);
  return () => dialogs.get().includes(opened);
}

export function closeDialog(dialog: DialogRequest): void {
  dialogs.set(dialogs.get().filter((each) => each !== dialog));
}

// They belong to what the window has shown until now.
export function dismissDialogs(): void {
  const open = dialogs.get();
  dialogs.set([]);
  open.forEach(({ dismissed }) => dismissed?.());
}

export interface Notice {
  key: number;
  text: string;
  isFailure: boolean;
  stays: boolean; // until it is answered or closed
  action?: { label: string; run: () => void };
}

// Short messages that need no answer, three at most. One that offers something to do stays, and so does what must not be
// missed: the others give way first, and one beside three that stay is the fourth.
export const notices = new Store<Notice[]>([]);

const timeToRead = 8_000;

export const showFailure = (text: string): void => void showNotice(text, true);

export function showNotice(
  text: string,
  isFailure = false,
  action?: Notice['action'],
  stays = action !== undefined,
): number {
  const notice = { key: nextKey++, text, isFailure, stays, action };
  const others = notices.get().filter((each) => each.text !== text);
  while (others.length > 2) {
    const short = others.findIndex((each) => !each.stays);
    if (short < 0 && !stays) break;
    others.splice(Math.max(0, short), 1);
  }
  notices.set([...others, notice]);
  if (!stays) setTimeout(() => dismissNotice(notice.key), timeToRead);
  return notice.key;
}

const mostSpoken = 2_000; // letters: the browser lays them out, too

// For screen readers: what others see happen beside what they are doing.
export const announced = new Store<{ key: number; text: string }[]>([]);

export const announce = (text: string): void =>
  announced.set([...announced.get().slice(-9), { key: nextKey++, text: text.slice(0, mostSpoken) }]);

export function dismissNotice(key: number): void {
  notices.set(notices.get().filter((notice) => notice.key !== key));
}

// For what may happen while the user is away: it goes once the window has had the focus long enough to be read.
export function dismissOnceSeen(key: number): void {
  let timer = 0;
  const look = () => {
    clearTimeout(timer);
    if (document.hasFocus()) timer = window.setTimeout(dismiss, timeToRead);
  };
  const dismiss = () => {
    for (const event of ['focus', 'blur']) window.removeEventListener(event, look);
    dismissNotice(key);
  };
  for (const event of ['focus', 'blur']) window.addEventListener(event, look);
  look();
}

// For what the user has asked for with a click: a failure must not go unseen.
export function run(work: Promise<unknown>): void {
  work.catch((error: unknown) => showNotice(errorText(error), true, wayOut(error)));
}

// Where the user can do something against a failure.
export const wayOut = (error: unknown): Notice['action'] =>
  errorKind(error) === 'identity'
    ? { label: t('menu.profiles'), run: () => run(request('app:open-profiles-window')) }
    : undefined;
