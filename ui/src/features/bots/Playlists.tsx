import { ListPlus, Pencil, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { request } from '../../backend/backend';
import { DataTable } from '../../components/DataTable';
import type { TableAction } from '../../components/tableActions';
import { Field } from '../../components/Fields';
import type { Column } from '../../components/tableRows';
import { openDialog, run } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { askRemoval } from '../admin/askRemoval';
import { useMay } from '../../stores/rights';
import { plays } from './bots';
import type { BotNews, Playlist } from './channels';
import { useMayWith } from './useMayWith';

interface PlaylistsProps {
  server: Server;
  rows: Playlist[] | null;
  failure: string;
  bots: BotNews[];
  nameOf: (playlist: Playlist) => string;
  reload: () => void;
}

export function Playlists({ server, rows, failure, bots, nameOf, reload }: PlaylistsProps) {
  const may = useMay(server.id);
  const [chosen, setChosen] = useState<Playlist[]>([]);
  const mayWith = useMayWith(server, chosen.length === 1 ? chosen[0]!.id : undefined);
  const columns = useMemo<Column<Playlist>[]>(
    () => [
      { title: t('bot.playlistTitle'), width: 'minmax(140px, 2fr)', text: nameOf },
      {
        title: t('bot.playedBy'),
        width: 'minmax(100px, 1fr)',
        text: (playlist) => bots.find((bot) => plays(bot, playlist))?.name ?? '',
      },
      { title: t('bot.owner'), width: 'minmax(100px, 1fr)', text: ({ ownerName }) => ownerName },
    ],
    [bots],
  );

  const create = () => {
    // The server may create the playlist but refuse its title. The next attempt then uses the same playlist,
    // and does not create a second one.
    let playlistId: number | undefined;
    askTexts(t('bot.newPlaylist'), null, t('files.create'), async (wish) => {
      playlistId ??= await request('bot:playlist-create', onServer(server));
      try {
        await request('bot:playlist-edit', { ...onServer(server), playlistId, ...wish });
      } finally {
        reload();
      }
    });
  };
  const edit = async ({ id: playlistId, title }: Playlist) => {
    const now = await request('bot:playlist-info', { ...onServer(server), playlistId });
    const before = { title, description: now.playlist_description ?? '' };
    askTexts(t('bot.editPlaylist'), before, t('common.save'), async (wish) => {
      const changes = {
        ...(wish.title !== before.title && { title: wish.title }),
        ...(wish.description !== before.description && { description: wish.description }),
      };
      await request('bot:playlist-edit', { ...onServer(server), playlistId, ...changes });
      reload();
    });
  };
  const remove = (playlists: Playlist[]) => {
    const players = bots.filter((bot) => playlists.some((playlist) => plays(bot, playlist)));
    askRemoval({
      items: playlists,
      nameOf,
      title:
        playlists.length === 1
          ? t('bot.deletePlaylist', { name: nameOf(playlists[0]!) })
          : t('bot.deletePlaylists', { count: playlists.length }),
      text: players.map(({ name }) => t('bot.playsIt', { name })).join('\n') || undefined,
      remove: ({ id: playlistId }) => request('bot:playlist-delete', { ...onServer(server), playlistId }),
      after: reload,
    });
  };
  const creating: TableAction<Playlist> = {
    label: t('bot.newPlaylist'),
    Icon: ListPlus,
    takes: 'nothing',
    asks: true,
    run: create,
  };
  const editing: TableAction<Playlist> = {
    label: t('common.edit'),
    Icon: Pencil,
    takes: 'one',
    isMain: true,
    asks: true,
    run: ([playlist]) => playlist && run(edit(playlist)),
  };
  const deleting: TableAction<Playlist> = {
    label: t('common.delete'),
    Icon: Trash2,
    takes: 'some',
    isDanger: true,
    run: remove,
  };
  const actions = [
    ...(may('b_playlist_create') ? [creating] : []),
    ...(mayWith('modify') ? [editing] : []),
    ...(mayWith('delete') ? [deleting] : []),
  ];
  return (
    <DataTable
      label={t('bot.playlists')}
      rows={rows}
      failure={failure}
      reload={reload}
      idOf={({ id }) => String(id)}
      columns={columns}
      actions={actions}
      empty={t('bot.noPlaylists')}
      onSelect={setChosen}
    />
  );
}

interface Texts {
  title: string;
  description: string;
}

function askTexts(
  title: string,
  before: Texts | null,
  action: string,
  use: (wish: Texts) => Promise<unknown>,
): void {
  const wish = new Store(before ?? { title: '', description: '' });
  openDialog({
    title,
    content: <TextFields wish={wish} needsTitle={before?.title !== ''} />,
    buttons: [{ label: t('common.cancel') }, { label: action, kind: 'primary', run: () => use(wish.get()) }],
  });
}

// The title and description of a playlist. The playlist of a bot may have no title: then the title is
// optional.
function TextFields({ wish, needsTitle }: { wish: Store<Texts>; needsTitle: boolean }) {
  const { title, description } = useStore(wish);
  return (
    <>
      <Field label={t('bot.playlistTitle')}>
        <input
          type="text"
          autoFocus
          required={needsTitle}
          value={title}
          onChange={({ target }) => wish.change({ title: target.value })}
        />
      </Field>
      <Field label={t('client.description')}>
        <textarea
          rows={3}
          value={description}
          onChange={({ target }) => wish.change({ description: target.value })}
        />
      </Field>
    </>
  );
}
