import './bots.css';
import { useCallback, useEffect, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { FormTabs } from '../../components/Fields';
import { onServer, type Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { ServerWindow } from '../../components/ServerWindow';
import { useList } from '../admin/useList';
import type { WindowProps } from '../feature';
import { isBot, plays } from './bots';
import { BotSettingsForm } from './BotSettingsForm';
import type { BotNews, Playlist } from './channels';
import { PlaylistPermissions } from './PlaylistPermissions';
import { Playlists } from './Playlists';
import { useBot } from './useBot';

export default function BotManageWindow({ params }: WindowProps) {
  return (
    <ServerWindow params={params} title={t('window.botManage')}>
      {(server) => <Manager server={server} params={params} />}
    </ServerWindow>
  );
}

function Manager({ server, params }: { server: Server; params: URLSearchParams }) {
  const bot = useBot(server, params.get('botId'));
  const { rows, failure, reload } = useList(server, (of) => request('bot:playlist-list', of));
  const bots = useBotStates(server, rows);
  const state = bots.find(({ clientId }) => clientId === bot?.meta.clid);
  const own = state && rows?.find((playlist) => plays(state, playlist))?.id;
  const nameOf = (playlist: Playlist) =>
    playlist.title ||
    bots.find((each) => plays(each, playlist))?.name ||
    t('admin.number', { id: playlist.id });
  // Waits for the channel tree, which shows whether the bot still exists.
  if (!server.tree.isLoaded) return <p className="hint">{t('form.loading')}</p>;
  const tabs = [
    {
      id: 'permissions',
      title: t('bot.permissions'),
      isWhole: true,
      content: (
        <PlaylistPermissions server={server} playlists={rows} own={own} nameOf={nameOf} failure={failure} />
      ),
    },
    {
      id: 'playlists',
      title: t('bot.playlists'),
      isWhole: true,
      content: (
        <Playlists
          server={server}
          rows={rows}
          failure={failure}
          bots={bots}
          nameOf={nameOf}
          reload={() => void reload()}
        />
      ),
    },
  ];
  return (
    <FormTabs
      // The tab with the bot's settings exists only while the bot exists. So when the bot appears or
      // disappears, the `key` changes. React then creates all tabs again and opens the first one.
      key={bot ? 'bot' : 'none'}
      label={t('form.groups')}
      tabs={
        bot
          ? [
              {
                id: 'settings',
                title: t('bot.settings', { name: bot.meta.nickname }),
                isWhole: true,
                content: <BotSettingsForm server={server} bot={bot} />,
              },
              ...tabs,
            ]
          : tabs
      }
    />
  );
}

// The states of all bots on the server, for example which playlist each of them plays.
function useBotStates(server: Server, wish: unknown): BotNews[] {
  const shape = useStore(server.tree.shape);
  const [states, setStates] = useState<BotNews[]>([]);
  const read = useCallback(async () => {
    const ids = server.tree
      .clients()
      .filter(isBot)
      .map(({ id }: ClientNode) => id);
    const all = await Promise.all(
      ids.map((botId) => request('connection:get-bot-info', { ...onServer(server), botId })),
    );
    setStates(all.filter((state) => state !== null));
  }, [server]);
  useEffect(() => {
    const readAgain = () => quietly(read());
    const bots = server.tree.clients().filter(isBot);
    // reads the states again when a bot changes, for example its name
    const ends = bots.map(({ id }) => server.tree.watch(id, readAgain));
    readAgain();
    return () => ends.forEach((end) => end());
  }, [read, shape, wish]);
  return states;
}
