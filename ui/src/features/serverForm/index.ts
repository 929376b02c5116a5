import { askAhead, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { needed } from '../../stores/rights';

// Whoever may change a server does it in this window.
export const serverForm: Feature = {
  windows: {
    'server-edit'(params) {
      const connectionId = params.get('connectionId') ?? undefined;
      askAhead('connection:get-editable-server-properties', { connectionId });
      return import('./ServerEditWindow');
    },
  },
  menus: {
    server: (server) => [
      {
        label: t('context.editServer'),
        needs: needed.editServer,
        run: () => run(request('app:open-server-edit-window', { connectionId: server.id })),
      },
    ],
  },
};
