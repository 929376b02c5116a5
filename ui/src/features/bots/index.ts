import './channels';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Feature } from '../feature';
import {
  askBotName,
  askDeleteBot,
  createBot,
  openManager,
  openSongFiles,
  openSongForm,
  rights,
} from './bots';

export const bots: Feature = {
  windows: {
    'dialog/bot-manage': () => import('./BotManageWindow'),
    'dialog/bot-add-song': () => import('./AddSongWindow'),
  },
  parts: () => import('./parts'),
  menus: {
    bot: (server, bot) => [
      { label: t('bot.addSong'), needs: [rights.addSong], run: () => openSongForm(server, bot) },
      { label: t('bot.addFile'), needs: [rights.addSong], run: () => openSongFiles(server, bot) },
      '-',
      { label: t('bot.manage'), run: () => openManager(server, bot) },
      { label: t('bot.rename'), needs: [rights.change], run: () => askBotName(server, bot) },
      { label: t('bot.delete'), needs: [rights.delete], run: () => askDeleteBot(server, bot) },
    ],
    channel: (server, { id, flags }) =>
      flags.includes('spacer')
        ? []
        : [{ label: t('bot.create'), needs: [rights.create], run: () => run(createBot(server, id)) }],
  },
};
