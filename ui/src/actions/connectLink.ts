import type { ClipboardEvent } from 'react';
import { quietly, request } from '../backend/backend';
import type { ConnectLink } from '../backend/app';
import type { ConnectPayload } from '../backend/connection';
import { openDialog } from '../stores/dialogs';
import { isSameServer } from '../stores/serverAddress';
import { hostToShow } from '../stores/hosts';
import { t } from '../texts';

// Friends send links to a server, but many programs do not let users click them. So users can paste a link
// wherever an address is asked for.
export const readLink = async (text: string): Promise<ConnectLink | null> =>
  text.includes('://') ? request('app:read-connect-link', { text }) : null;

// Returns a handler for the `paste` event of an address field. If the user pastes a link, `take` is called
// with the link and the text that the field had before.
export const onPastedLink =
  (take: (link: ConnectLink, before: string) => void) => (event: ClipboardEvent<HTMLInputElement>) => {
    const before = event.currentTarget.value;
    quietly(readLink(event.clipboardData.getData('text')).then((link) => link && take(link, before)));
  };

// Returns the values that a link fills into a form. `before` is the address that the form already has. If the
// link leads to the same server, values that are missing in the link do not clear their fields. So a password
// that the user has typed stays.
export function partsOf(link: ConnectLink, before: string): ConnectPayload {
  const all = payloadOf(link);
  if (!isSameServer(link.address, before)) return all;
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined)) as never;
}

// Replaces line breaks and invisible characters by spaces. Otherwise one value of a link could look like
// several values when the user sees it.
const oneLine = (text: string): string => text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, ' ').trim();
export const short = (text: string | null): string => oneLine(text ?? '').slice(0, 100);

// Asks the user before a link is followed, and shows where it leads. Returns a function that tells whether
// this dialog is still open.
export function askAboutLink(
  { address, nickname, defaultChannel, privilegeKey }: ConnectLink,
  isUnasked: boolean,
  follow: () => void,
): () => boolean {
  const facts: [string, string][] = [
    [t('link.nickname'), short(nickname)],
    [t('link.channel'), short(defaultChannel)],
    [t('link.address'), hostToShow(oneLine(address))],
  ];
  return openDialog({
    title: t('link.title'),
    isUnasked,
    isSecurityQuestion: true,
    text: privilegeKey ? t('link.privilegeKey') : undefined,
    facts: facts.filter(([, value]) => value),
    buttons: [{ label: t('common.cancel') }, { label: t('connect.connect'), kind: 'primary', run: follow }],
  });
}

export const payloadOf = (link: ConnectLink): ConnectPayload => ({
  address: link.address,
  nickname: link.nickname ?? undefined,
  defaultChannel: link.defaultChannel ?? undefined,
  privilegeKey: link.privilegeKey ?? undefined,
  password: link.password ?? undefined,
  channelPassword: link.channelPassword ?? undefined,
});
