import '../../backend/files';
import { callUser } from '../../actions/desktopNotice';
import { quietly, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { followTransfers, type Transfer } from '../../stores/transfers';
import { announceEnd, endText } from './ends';

function tellEnd(transfer: Transfer, isMissed: boolean): void {
  announceEnd(transfer);
  if (isMissed) quietly(callUser(endText(transfer), transfer.error));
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
    followTransfers(tellEnd);
  },
};
