import { errorKind } from '../../backend/backend';
import { openDialog } from '../../stores/dialogs';
import { serverById } from '../../stores/servers';
import { t } from '../../texts';

export interface ClosedChannel {
  connectionId: string;
  channelId: string;
  name: string;
}

const known = new Map<string, string>();
const questions = new Map<string, Promise<void>>();

// Passwords are stored by connection, server address and channel. The address is necessary because a tab can
// connect to another server. That server must not get the passwords of the previous one.
const keyOf = (connectionId: string, channelId: string) =>
  [connectionId, serverById(connectionId)?.address, channelId].join(' ');

// The channel's password, if the user has entered it in this window. If they entered it to join the channel,
// only the backend knows it.
export const channelPassword = (connectionId: string, channelId: string): string =>
  known.get(keyOf(connectionId, channelId)) ?? '';

// Calls `act` with the channel's password, or with "" if the user has not entered one yet. If the server
// refuses the password, a dialog asks for it, and `act` is called again. Returns null if the user cancels.
// `isAwaited` tells whether the user is still waiting for the result. If not, they do not expect the dialog
// and may be typing. So the dialog ignores keys and clicks for its first second.
export async function withPassword<T>(
  { connectionId, channelId, name }: ClosedChannel,
  act: (password: string) => Promise<T>,
  isAwaited = () => true,
): Promise<T | null> {
  try {
    return await act(channelPassword(connectionId, channelId));
  } catch (error) {
    if (errorKind(error) !== 'channel-password') throw error;
  }
  // `key` contains the server's address. The page may not know this address before `act` has run once. So
  // `key` is calculated only now.
  const key = keyOf(connectionId, channelId);
  const question = questions.get(key);
  if (question) {
    await question;
    return known.has(key) ? act(known.get(key)!) : null;
  }
  let result: T | null = null;
  const answered = new Promise<void>((resolve) =>
    openDialog({
      title: t('channelPassword.title', { name }),
      input: { label: t('channelPassword.label'), type: 'password', required: true },
      isUnasked: !isAwaited(),
      dismissed: resolve,
      buttons: [
        { label: t('common.cancel'), run: () => resolve() },
        {
          label: t('common.open'),
          kind: 'primary',
          run: async (password) => {
            result = await act(password);
            known.set(key, password);
            resolve();
          },
        },
      ],
    }),
  );
  questions.set(key, answered);
  await answered;
  questions.delete(key);
  return result;
}
