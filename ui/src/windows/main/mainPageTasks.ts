import { watchQuitQuestion } from './closing';
import { announceVisitors } from './announceVisitors';
import { tellOpenMicrophone } from './openMicrophone';
import { goToChannel, tellPlace, watchOwnPlaces } from './ownPlace';
import { tellMessages } from './privateNotices';
import { followRefusedKeys } from './refusedKeys';
import { startNativeColors } from './nativeColors';
import { showEndElsewhere } from './endElsewhere';
import {
  askAboutServerKey,
  connect,
  connectFavorite,
  disconnect,
  followFavorite,
  reconnect,
} from '../../actions/connect';
import { askAboutLink, payloadOf } from '../../actions/connectLink';
import { sendHotkeys } from '../../actions/hotkeys';
import { serveOtherWindows } from '../../actions/people';
import { onEvent, quietly, request } from '../../backend/backend';
import type { ConnectLink } from '../../backend/app';
import { features } from '../../features';
import { channelsByPath } from '../../features/invite/link';
import { type DialogButton, dialogs, openDialog, run, showFailure, showNotice } from '../../stores/dialogs';
import { dismissOnceBack } from '../../stores/dismissOnceBack';
import { startLocalAudio } from '../../stores/localAudio';
import { findRecording } from '../../stores/recording';
import { isSameServer } from '../../stores/serverAddress';
import { activateServer, connections, type Server, serverById } from '../../stores/servers';
import { say, t } from '../../texts';

// Tasks that must run only once, such as showing notices. Every window receives every event, so only the main
// window runs these tasks.

export function startMainPageTasks(): void {
  tellMessages();
  announceVisitors();
  tellOpenMicrophone();
  watchOwnPlaces();
  onEvent('connection:on-disconnect-notice', (notice) => {
    const { title, reconnecting, connectionId, serverName } = notice;
    const message = say(notice.words);
    const server = serverById(connectionId);
    if (reconnecting) {
      const lost = showNotice(`${serverName}: ${message}`, true);
      return server && dismissOnceBack(server, lost);
    }
    // If another server's tab is active, a notice tells the user about the disconnect, instead of a dialog.
    if (server && server !== connections.get().active)
      return showEndElsewhere(server, `${serverName}: ${message}`);
    const again: DialogButton[] = server
      ? [{ label: t('connection.retry'), kind: 'primary', run: () => reconnect(server) }]
      : [];
    openDialog({
      title,
      isUnasked: true,
      text: serverName ? `${serverName}\n${message}` : message,
      buttons: [{ label: t('common.close') }, ...again],
    });
  });
  onEvent('connection:on-disconnect-wanted', ({ connectionId }) => disconnect(connectionId));
  onEvent('connection:on-server-key-changed', askAboutServerKey);
  onEvent('app:on-data-gone', tellLostData);
  // This notice stays until the user closes it. The backend reports only once that data could not be saved,
  // and the settings window may cover the notice at that moment.
  onEvent('app:on-data-unsaved', ({ words }) => showNotice(say(words), true, undefined, true));
  onEvent('connection:on-favorite-tried', (tried) => run(followFavorite(tried)));
  onEvent('connection:on-favorites-held', () =>
    showNotice(t('favorites.held'), false, {
      label: t('connect.connect'),
      run: () => run(request('connection:connect-favorites')),
    }),
  );
  onEvent('voice:on-whisper-error', ({ words }) => showFailure(say(words)));
  watchHostMessages();
  watchQuitQuestion();
  watchConnectLinks();
  sendHotkeys();
  followRefusedKeys();
  startLocalAudio();
  findRecording();
  quietly(tellDamagedFiles());
  serveOtherWindows();

  startNativeColors();
  features.forEach(({ start }) => start?.());
}

// Shows messages that the user has to confirm, because the server wants that. Each message is shown only
// once, even after a reconnect. A server can show at most three a day, so that it cannot block the window
// with ever new messages.
const mostHostMessages = 3; // messages that one server can show in a day
const day = 86_400_000; // ms

function watchHostMessages(): void {
  // The messages of each server that the user has already seen, with the time; by the server's address.
  const told = new Map<string, Map<string, number>>();
  onEvent('connection:on-server-info-changed', ({ serverInfo }) => {
    const { hostMessage, hostMessageMode, name, address } = serverInfo;
    if (!hostMessage?.trim() || hostMessageMode < 2) return;
    const before = [...(told.get(address) ?? [])].filter(
      ([text, at]) => text === hostMessage || Date.now() - at < day,
    );
    if (before.some(([text]) => text === hostMessage) || before.length >= mostHostMessages) return;
    told.set(address, new Map([...before, [hostMessage, Date.now()]]));
    openDialog({
      title: t('greeting.from', { server: name }),
      isUnasked: true,
      text: hostMessage,
      hasMarkup: true,
      buttons: [{ label: t('greeting.confirm'), kind: 'primary' }],
    });
  });
}

// Handles links that connect to a server. They may come from any web site, so the user is asked first. If
// more links arrive while the dialog is open, only the last one is kept and shown afterwards.
let isAsking = (): boolean => false;
let waiting: ConnectLink | null = null;
let asked = '';

function askConnectLink(link: ConnectLink): void {
  if (isAsking()) {
    // A double click sends the same link twice. The dialog already asks about it, so it is not shown again.
    waiting = JSON.stringify(link) === asked ? null : link;
    return;
  }
  asked = JSON.stringify(link);
  const follow = () => run(followLink(link));
  const server = serverWithUser(link);
  const found = server && link.defaultChannel ? channelsByPath(server.tree, link.defaultChannel) : [];
  // The link names a channel, but no channel has this name, or several have it. So the user is not asked
  // whether to join: `goToChannel` shows an error.
  if (server && link.defaultChannel && found.length !== 1) return goToChannel(server, link.defaultChannel);
  const channel = server && found[0];
  const isThere = channel && channel.id === server.tree.self.get()?.parentId;
  if (isThere && server === connections.get().active) return tellPlace(server);
  isAsking = channel
    ? openDialog({
        title: t('link.join', { name: channel.name }),
        isUnasked: true,
        isSecurityQuestion: true,
        facts: [[t('link.address'), server.address]],
        buttons: [{ label: t('common.cancel') }, { label: t('context.join'), kind: 'primary', run: follow }],
      })
    : askAboutLink(link, true, follow);
}

// If the user is already connected to the link's server, returns this server. The link then only changes the
// channel.
function serverWithUser(link: ConnectLink): Server | undefined {
  const { address, nickname, privilegeKey, channelPassword } = link;
  if (nickname || privilegeKey || channelPassword) return undefined;
  const { list } = connections.get();
  const here = list.find((each) => isSameServer(each.address, address) && each.state === 'connected');
  return here && serverById(here.id);
}

async function followLink(link: ConnectLink): Promise<void> {
  const server = serverWithUser(link);
  // If the link has only an address and a channel, use `connectFavorite`. It opens no second tab if one is
  // already connecting to the same address. A link with a nickname, key or password always starts a new
  // connection.
  const isPlain = !link.nickname && !link.privilegeKey && !link.channelPassword;
  if (!server) return (isPlain ? connectFavorite : connect)(payloadOf(link));
  await activateServer(server.id);
  if (link.defaultChannel) goToChannel(server, link.defaultChannel);
}

function watchConnectLinks(): void {
  // The backend returns each link only once. So if this page is reloaded, the user is not asked about the
  // same link again.
  const fetchLink = () =>
    quietly(request('app:get-pending-connect-url').then((link) => link && askConnectLink(link)));
  onEvent('app:on-connect-url', fetchLink);
  dialogs.subscribe(() => {
    const next = isAsking() ? null : waiting;
    if (!next) return;
    waiting = null;
    askConnectLink(next);
  });
  fetchLink();
}

const tellLostData = ({ folder }: { folder: string }): void =>
  void openDialog({
    title: t('dataGone.title'),
    isUnasked: true,
    text: t('failure.dataGone', { folder }),
    buttons: [{ label: t('common.close'), kind: 'primary' }],
  });

// Tells the user at the start which of their files were damaged, and so which settings are missing.
async function tellDamagedFiles(): Promise<void> {
  const { folder, files } = await request('app:take-damaged-files');
  if (files.length === 0) return;
  const names: Record<string, string> = {
    'identities.json': t('damaged.identities'),
    'bookmarks.json': t('damaged.favorites'),
    'settings.json': t('damaged.settings'),
    'known-servers.json': t('damaged.servers'),
    'known-server-ids.json': t('damaged.serverIds'),
    'audio-device-prefs.json': t('damaged.sound'),
    'forum.json': t('damaged.forum'),
  };
  const isStranger = files.some(({ name, rescued }) => name === 'identities.json' && rescued === 0);
  const isMicrophoneClosed = files.some(({ name }) => name === 'audio-device-prefs.json');
  const hasForgottenServers = files.some(({ name }) => name === 'known-servers.json');
  openDialog({
    title: t('damaged.title'),
    isUnasked: true,
    text: [
      t('damaged.text'),
      isStranger && t('damaged.stranger'),
      hasForgottenServers && t('damaged.forgottenServers'),
      isMicrophoneClosed && t('damaged.closedMicrophone'),
    ]
      .filter(Boolean)
      .join('\n\n'),
    facts: [
      ...files.map(({ name, rescued }): [string, string] => [
        names[name] ?? name,
        rescued > 0 ? t('damaged.rescued', { count: rescued }) : t('damaged.lost'),
      ]),
      [t('damaged.folder'), folder],
    ],
    buttons: [
      ...(isStranger ? [{ label: t('menu.profiles'), run: () => request('app:open-profiles-window') }] : []),
      ...(isMicrophoneClosed
        ? [
            {
              label: t('settings.windowTitle'),
              run: () => request('app:open-settings-window', { page: 'microphone' }),
            },
          ]
        : []),
      { label: t('common.close'), kind: 'primary' },
    ],
  });
}
