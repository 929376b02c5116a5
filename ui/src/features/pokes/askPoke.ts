import { request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { clientIdOf } from '../../actions/people';
import { openDialog } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';

export function askPoke(server: Server, client: ClientNode): void {
  openDialog({
    title: t('poke.title', { name: client.meta.nickname }),
    input: { label: t('poke.message'), maxLength: 100 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('poke.send'),
        kind: 'primary',
        run: (message) =>
          request('connection:poke', {
            ...onServer(server),
            clientId: clientIdOf(server, client),
            message,
          }),
      },
    ],
  });
}
