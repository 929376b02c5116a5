import { errorKind, errorText, request } from '../backend/backend';
import type { ConnectPayload } from '../backend/connection';
import { openDialog, run } from '../stores/dialogs';
import { settings } from '../stores/settings';
import { t } from '../texts';

// One try. An earlier one at the same address may have left its tab: this one takes its place.
export async function attempt(payload: ConnectPayload): Promise<void> {
  const { connections } = await request('connection:list');
  const failed = connections.find(
    ({ address, state }) => address === payload.address && (state === 'error' || state === 'disconnected'),
  );
  if (failed && !payload.reconnect) await request('connection:set-active', { connectionId: failed.id });
  await request('connection:connect', failed ? { ...payload, newTab: false } : payload);
}

// Connects, and asks for the password when the server wants one.
export async function connect(payload: ConnectPayload): Promise<void> {
  const named = payload.reconnect
    ? payload
    : { newTab: true, ...payload, nickname: payload.nickname || settings.get().nickname || undefined };
  try {
    await attempt(named);
  } catch (error) {
    if (errorKind(error) !== 'password') throw error;
    openDialog({
      title: t('serverPassword.title', { name: payload.label || payload.address }),
      text: payload.password ? errorText(error) : undefined,
      input: { label: t('connect.password'), type: 'password', required: true },
      buttons: [
        { label: t('common.cancel') },
        { label: t('connect.connect'), kind: 'primary', run: (password) => attempt({ ...named, password }) },
      ],
    });
  }
}

// With the name and the passwords that led there before.
export function reconnect({ id, address }: { id: string; address: string }): void {
  run(connect({ address, reconnect: id }));
}

export const disconnect = (connectionId: string): void =>
  run(request('connection:disconnect', { connectionId }));
