import { errorText, request } from '../backend/backend';
import type { ConnectPayload } from '../backend/records';
import { openDialog } from '../stores/dialogs';
import { settings } from '../stores/settings';
import { t } from '../texts';

const wantsPassword = (error: unknown): boolean => /passwor[dt]/i.test(errorText(error));

// Connects, and asks for the password when the server wants one.
export async function connect(payload: ConnectPayload): Promise<void> {
  const named = payload.reconnect
    ? payload
    : { ...payload, nickname: payload.nickname || settings.get().nickname || undefined };
  try {
    await request('connection:connect', named);
  } catch (error) {
    if (!wantsPassword(error)) throw error;
    openDialog({
      title: t('serverPassword.title', { name: payload.label || payload.address }),
      text: payload.password ? errorText(error) : undefined,
      input: { label: t('connect.password'), type: 'password', required: true },
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('connect.connect'),
          kind: 'primary',
          // The failed attempt has left its tab: this one takes its place.
          run: (password) => request('connection:connect', { ...named, password, newTab: false }),
        },
      ],
    });
  }
}
