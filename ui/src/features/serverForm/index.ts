import { prefetch, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import type { MenuEntries } from '../../stores/menuLines';
import { permissionsFor } from '../../stores/rights';
import type { Server } from '../../stores/servers';

const edit = (server: Server | null): MenuEntries => [
  {
    label: t('context.editServer'),
    needs: permissionsFor.editServer,
    disabled: !server,
    run: () => server && run(request('app:open-server-edit-window', { connectionId: server.id })),
  },
];

// The window in which a server's settings are edited.
export const serverForm: Feature = {
  windows: {
    'server-edit'(params) {
      const connectionId = params.get('connectionId') ?? undefined;
      prefetch('connection:get-editable-server-properties', { connectionId });
      return import('./ServerEditWindow');
    },
  },
  menus: {
    server: edit,
    // The window can also be opened from the administration menu, because the server's row may be scrolled
    // out of view in a long channel tree.
    administration: edit,
  },
};
