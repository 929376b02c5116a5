import '../../backend/icons';
import { request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { avatarEntries } from '../../actions/ownAvatar';

const show = (server: Server) => run(request('app:open-icon-viewer-window', onServer(server)));

export const icons: Feature = {
  windows: { 'icon-viewer': () => import('./IconViewerWindow') },
  menus: {
    self: (server) => avatarEntries(server),
    administration: (server) => [
      {
        label: t('iconViewer.title'),
        disabled: !server,
        needs: ['b_icon_manage'],
        run: () => server && show(server),
      },
    ],
  },
};
