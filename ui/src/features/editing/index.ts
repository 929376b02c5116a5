import { askAhead, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { needed } from '../../stores/rights';

// Whoever may change a server or a channel does it in these windows.
export const editing: Feature = {
  windows: {
    'server-edit'(params) {
      const connectionId = params.get('connectionId') ?? undefined;
      askAhead('connection:get-editable-server-properties', { connectionId });
      return import('./ServerEditWindow');
    },
    'channel-description'(params) {
      const connectionId = params.get('connectionId') ?? undefined;
      const channelId = params.get('channelId') ?? '';
      askAhead('connection:get-channel-edit-details', { connectionId, channelId, refresh: true });
      return import('./DescriptionWindow');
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
