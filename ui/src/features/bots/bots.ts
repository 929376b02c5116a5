import './channels';
import { oneByOne } from '../../actions/oneByOne';
import { chosenName, clientIdOf, reveal } from '../../actions/people';
import { openDialogWindow } from '../../actions/windows';
import { request } from '../../backend/backend';
import type { FileEntry } from '../../backend/files';
import type { ClientNode } from '../../backend/tree';
import { openDialog, run } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import type { BotNews, Playlist } from './channels';

// What the user can do with music bots, from menus and from the player.

// The current id of a bot. It contains the client number, which is a different one after each login of the
// bot.
export const botIdOf = (server: Server, bot: ClientNode): string => `u-${clientIdOf(server, bot)}`;

const of = (server: Server, bot: ClientNode) => ({ ...onServer(server), botId: botIdOf(server, bot) });

export const isBot = ({ type }: { type: string }): boolean => type === 'bot';

// Whether a bot plays this playlist. Some servers do not tell every client the bot's `playlistId`. In this
// case, the playlist counts as played if its `botDatabaseId` is that of the bot.
export const plays = (bot: BotNews, playlist: Playlist): boolean =>
  bot.playlistId > 0 ? bot.playlistId === playlist.id : bot.botDatabaseId === playlist.botDatabaseId;

// The permission that each action needs.
export const rights = {
  create: 'b_client_music_create',
  delete: 'b_client_music_delete',
  change: 'i_client_music_modify_power',
  play: 'i_client_music_play_power',
  addSong: 'i_playlist_song_add_power',
};

// The longest time that the page waits for a new bot, to select it in the tree. The server only announces the
// bot a moment after it has answered the request.
const patience = 5000; // milliseconds until the page stops waiting

export async function createBot(server: Server, channelId: string): Promise<void> {
  const botsThere = () => server.tree.clients().filter((each) => isBot(each) && each.parentId === channelId);
  const before = new Set(botsThere().map(({ id }) => id));
  await request('bot:create', { ...onServer(server), channelId });
  const show = () => {
    const made = botsThere().find(({ id }) => !before.has(id));
    if (!made) return;
    end();
    reveal(server, made.id);
  };
  const end = server.tree.shape.subscribe(show);
  setTimeout(end, patience);
  show();
}

export const openManager = (server: Server, bot: ClientNode): void =>
  openDialogWindow('bot-manage', { connectionId: server.id, botId: bot.id });

export const openSongForm = (server: Server, bot: ClientNode): void =>
  openDialogWindow('bot-add-song', { connectionId: server.id, botId: bot.id });

// Opens the files of the channel in which the bot plays, to choose songs.
export const openSongFiles = (server: Server, bot: ClientNode): void =>
  run(
    request('app:open-channel-files-window', {
      connectionId: server.id,
      channelId: bot.parentId,
      channelName: server.tree.get(bot.parentId)?.name ?? '',
      pickAudioForBotId: bot.id,
    }),
  );

// Adds files of a folder to the bot's playlist, in the order in which they are listed.
export const addSongs = (
  server: Server,
  bot: ClientNode,
  folder: { channelId: string; path: string },
  songs: FileEntry[],
): Promise<void> =>
  oneByOne(
    songs,
    ({ name }) => name,
    ({ name }) => request('bot:add-file-song', { ...of(server, bot), ...folder, name }),
  )();

export function askBotName(server: Server, bot: ClientNode): void {
  openDialog({
    title: t('bot.renameTitle', { name: bot.meta.nickname }),
    input: { label: t('bot.name'), initial: chosenName(bot), required: true, maxLength: 30 },
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('common.save'),
        kind: 'primary',
        run: (name) => request('bot:rename', { ...of(server, bot), name }),
      },
    ],
  });
}

export function askDeleteBot(server: Server, bot: ClientNode): void {
  openDialog({
    title: t('bot.deleteTitle', { name: bot.meta.nickname }),
    text: t('bot.deleteText'),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('common.delete'),
        kind: 'danger',
        run: () => request('bot:delete', of(server, bot)),
      },
    ],
  });
}
