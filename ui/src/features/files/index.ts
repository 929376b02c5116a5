import '../../backend/files';
import { callUser } from '../../actions/desktopNotice';
import { quietly, request } from '../../backend/backend';
import { announce, run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { followTransfers, noticeEnds, type Transfer } from '../../stores/transfers';

function tellEnd({ name, status, error }: Transfer, isMissed: boolean): void {
  const words = t(status === 'finished' ? 'transfers.arrived' : 'transfers.lost', { name });
  announce([words, error].filter(Boolean).join(': '));
  if (isMissed) quietly(callUser(words, error));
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
