import type { ReactNode } from 'react';
import { errorKind, errorText, request } from '../backend/backend';
import { t } from '../texts';
import { Store } from './store';

export interface DialogButton {
  label: string;
  kind?: 'primary' | 'danger';
  // Called when the user clicks the button. The dialog closes when this function succeeds. If it fails, the
  // dialog stays open and shows the error.
  run?: (input: string) => unknown;
}

// A question or a message inside the window.
export interface DialogRequest {
  title: string;
  text?: string;
  hasMarkup?: boolean; // `text` is a server's message to everybody, with its formatting
  // rows with a label and a value; the last row is emphasised, since it matters most
  facts?: [label: string, value: string][];
  about?: ReactNode; // like `facts`, but with its own layout
  input?: {
    label: string;
    initial?: string;
    type?: 'text' | 'password';
    required?: boolean;
    maxLength?: number;
    isFileName?: boolean; // the ending is not selected, so that typing a new name keeps it
  };
  content?: ReactNode; // more input fields, which store their values themselves
  buttons: DialogButton[];
  isSecurityQuestion?: boolean; // while it is open, no theme applies and no plugin covers it
  // the user has not asked for this dialog, so it ignores clicks and keys for the first second
  isUnasked?: boolean;
  // opens while the user is typing: no button gets the focus, because Enter would press it
  followsKey?: boolean;
  isShownOnce?: boolean; // the text can be read only once, so the dialog closes only by its buttons
  dismissed?: () => void; // called when the user closes the dialog without a button, for example with Escape
}

export type OpenDialog = DialogRequest & { key: number };
export const dialogs = new Store<OpenDialog[]>([]);
let nextKey = 1;

export const hasSecurityQuestion = () => dialogs.get().some(({ isSecurityQuestion }) => isSecurityQuestion);

// Opens a dialog. The returned function tells whether the dialog is still open.
export function openDialog(dialog: DialogRequest): () => boolean {
  const opened = { ...dialog, key: nextKey++ };
  dialogs.set([...dialogs.get(), opened]);
  return () => dialogs.get().includes(opened);
}

export function closeDialog(dialog: DialogRequest): void {
  dialogs.set(dialogs.get().filter((each) => each !== dialog));
}

// Closes dialogs, as Escape does: all of them, or only those for which `isMeant` returns true.
export function dismissDialogs(isMeant: (dialog: OpenDialog) => boolean = () => true): void {
  const closed = dialogs.get().filter(isMeant);
  dialogs.set(dialogs.get().filter((each) => !closed.includes(each)));
  closed.forEach(({ dismissed }) => dismissed?.());
}

export interface Notice {
  key: number;
  text: string;
  isFailure: boolean;
  stays: boolean; // stays open until the user answers or closes it
  action?: { label: string; run: () => void };
}

// Notices: short messages that need no answer. Some close by themselves, others stay until the user closes
// them. At most three are shown. A fourth notice replaces the least important one: first notices that close by
// themselves, then failures, then notices that stay. If all three are more important than the new one, it is
// shown in addition.
export const notices = new Store<Notice[]>([]);
const importance = ({ stays, isFailure }: Notice) => (stays ? 2 : isFailure ? 1 : 0);

const timeToRead = 8_000;

// Whether the user sees this page and works in it. If something fills the screen, the rest of the page is hidden.
export const seesPage = (): boolean => document.hasFocus() && !document.fullscreenElement;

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
    const least = [...others].sort((one, other) => importance(one) - importance(other))[0]!;
    if (importance(least) > importance(notice)) break;
    others.splice(others.indexOf(least), 1);
  }
  notices.set([...others, notice]);
  // A failure stays until the user is there to read it.
  const end = () => (isFailure && !seesPage() ? dismissOnceSeen(notice.key) : dismissNotice(notice.key));
  if (!stays) setTimeout(end, timeToRead);
  return notice.key;
}

// The longest text for screen readers, in letters. The browser has to lay out this text, too, though nobody
// sees it.
const mostSpoken = 2_000;

// Texts that screen readers read out, about changes that other users can see on the screen.
export const announced = new Store<{ key: number; text: string }[]>([]);

export const announce = (text: string): void =>
  announced.set([...announced.get().slice(-9), { key: nextKey++, text: text.slice(0, mostSpoken) }]);

export function dismissNotice(key: number): void {
  notices.set(notices.get().filter((notice) => notice.key !== key));
}

// Closes a notice after the user had time to read it. The time only counts while they see the page, since they
// may be away or in full screen when the notice appears.
export function dismissOnceSeen(key: number): void {
  const moves = ['focus', 'blur', 'fullscreenchange'];
  let timer = 0;
  const look = () => {
    clearTimeout(timer);
    if (seesPage()) timer = window.setTimeout(dismiss, timeToRead);
  };
  const dismiss = () => {
    for (const event of moves) window.removeEventListener(event, look);
    dismissNotice(key);
  };
  for (const event of moves) window.addEventListener(event, look);
  look();
}

// Runs an action that the user has started. If it fails, a notice shows the error.
export function run(work: Promise<unknown>): void {
  work.catch((error: unknown) => showNotice(errorText(error), true, wayOut(error)));
}

// Returns the button for the notice that shows this error. If the error is about the user's identity, the
// button opens the window with the identities. Other errors have no button.
export const wayOut = (error: unknown): Notice['action'] =>
  errorKind(error) === 'identity'
    ? { label: t('menu.profiles'), run: () => run(request('app:open-profiles-window')) }
    : undefined;
