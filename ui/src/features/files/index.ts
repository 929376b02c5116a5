import '../../backend/files';
import { quietly, request, send } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { followTransfers, noticeEnds, type Transfer } from '../../stores/transfers';

// The taskbar shows it, and the desktop says it when the window is out of sight.
function tellEnd({ name, status, error }: Transfer): void {
  send('app:flash-frame');
  if (!document.hidden) return;
  const title = t(status === 'finished' ? 'transfers.arrived' : 'transfers.lost', { name });
  quietly(Notification.requestPermission().then(() => new Notification(title, { body: error })));
}

export const files: Feature = {
  windows: { 'channel-files': () => import('./ChannelFilesWindow') },
  menus: {
    channel: (server, { id, name, flags }) =>
      flags.includes('spacer')
        ? []
        : [
            {
              label: t('files.menu'),
              run: () =>
                run(
                  request('app:open-channel-files-window', {
                    connectionId: server.id,
                    channelId: id,
                    channelName: name,
                  }),
                ),
            },
          ],
  },
  start() {
    followTransfers();
    noticeEnds(tellEnd);
  },
};
