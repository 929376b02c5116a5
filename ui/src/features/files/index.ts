import './channels';
import { request, send } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { followTransfers, noticeEnds } from './transfers';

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
    noticeEnds(() => send('app:flash-frame'));
  },
};
