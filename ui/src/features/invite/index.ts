import { openDialogWindow } from '../../actions/windows';
import type { FlatChannel } from '../../backend/tree';
import type { MenuEntry } from '../../stores/menuLines';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';
import type { Feature } from '../feature';
import { inviteLink } from './link';

const entry = (server: Server, channel?: FlatChannel): MenuEntry => ({
  label: t('menu.asks', { label: t('window.inviteFriend') }),
  run: () => openDialogWindow('invite-friend', { link: inviteLink(server, channel) }),
});

export const invite: Feature = {
  windows: { 'dialog/invite-friend': () => import('./InviteWindow') },
  menus: {
    channel: (server, channel) => (channel.flags.includes('spacer') ? [] : [entry(server, channel)]),
    server: (server) => [entry(server)],
    extras: (server) => (server ? [entry(server)] : []),
  },
};
