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

// For an address field: `take` gets the link that was pasted, and the address that was in the field before.
// By then the pasted text is in the field already.
export const onPastedLink =
  (take: (link: ConnectLink, before: string) => void) => (event: ClipboardEvent<HTMLInputElement>) => {
    const before = event.currentTarget.value;
    quietly(readLink(event.clipboardData.getData('text')).then((link) => link && take(link, before)));
  };

// What a link fills into a form. If the form is about the same server already (`before`), values that the
// link does not have stay as they were entered, such as the password.
export function partsOf(link: ConnectLink, before: string): ConnectPayload {
  const all = payloadOf(link);
  if (!isSameServer(link.address, before)) return all;
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined)) as never;
}

// Control characters and those that change the direction of text could make one value look like several.
const oneLine = (text: string): string => text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]+/gu, ' ').trim();
export const short = (text: string | null): string => oneLine(text ?? '').slice(0, 100);

// Nothing happens before the user has seen where the link leads. Returns a function that tells whether the
// question is still open.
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
