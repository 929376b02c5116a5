import { askAboutServerKey, connect, reconnect } from '../../actions/connect';
import { sendHotkeys } from '../../actions/hotkeys';
import { serveTreeWindow } from '../../actions/people';
import { onEvent, quietly, request, send } from '../../backend/backend';
import type { ConnectLink } from '../../backend/app';
import { features } from '../../features';
import { type DialogButton, openDialog, run, showNotice } from '../../stores/dialogs';
import { startLocalAudio } from '../../stores/localAudio';
import { findRecording } from '../../stores/recording';
import { serverById } from '../../stores/servers';
import { settings } from '../../stores/settings';
import { t, translateFailure } from '../../texts';

// What only one page may do, because every window hears every event: the main one does it.

export function startMainPageTasks(): void {
  onEvent('chat:on-message', ({ own, targetMode }) => {
    if (!own && targetMode === 1 && !document.hasFocus()) send('app:flash-frame');
  });
  onEvent('connection:on-disconnect-notice', (notice) => {
    const { title, reconnecting, connectionId, serverName } = notice;
    const message = translateFailure(notice.message);
    if (reconnecting) return showNotice(`${serverName}: ${message}`);
    const server = serverById(connectionId);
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
  onEvent('connection:on-server-key-changed', askAboutServerKey);
  onEvent('voice:on-whisper-error', ({ message }) => showNotice(translateFailure(message)));
  watchQuitQuestion();
  watchConnectLinks();
  sendHotkeys();
  startLocalAudio();
  findRecording();
  serveTreeWindow();

  let scheme = '';
  const tellScheme = () => {
    if (scheme !== settings.get().colorScheme)
      send('app:set-color-scheme', { scheme: (scheme = settings.get().colorScheme) });
  };
  settings.subscribe(tellScheme);
  tellScheme();
  features.forEach(({ start }) => start?.());
  void connectFavorites();
}

// The program stays open until the question is answered, also with "no".
function watchQuitQuestion(): void {
  const answer = (choice: { quit?: boolean; tray?: boolean }) => request('app:confirm-quit', choice);
  onEvent('app:on-quit-confirm', () =>
    openDialog({
      title: t('quit.title'),
      text: t('quit.text'),
      dismissed: () => void answer({}),
      buttons: [
        { label: t('common.cancel'), run: () => answer({}) },
        { label: t('quit.hide'), run: () => answer({ tray: true }) },
        { label: t('quit.confirm'), kind: 'danger', run: () => answer({ quit: true }) },
      ],
    }),
  );
  // A question that was open when the page was loaded anew is forgotten.
  send('app:confirm-quit', {});
}

// Links come from web sites: nothing happens before the user has seen where they lead.
function askConnectLink(link: ConnectLink): void {
  const { address, nickname, defaultChannel, privilegeKey, password, channelPassword } = link;
  const facts = [
    t('link.address', { address }),
    nickname && t('link.nickname', { nickname }),
    defaultChannel && t('link.channel', { channel: defaultChannel }),
    privilegeKey && t('link.privilegeKey'),
  ];
  openDialog({
    title: t('link.title'),
    isUnasked: true,
    text: facts.filter(Boolean).join('\n'),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('connect.connect'),
        kind: 'primary',
        run: () =>
          run(
            connect({
              address,
              nickname: nickname ?? undefined,
              defaultChannel: defaultChannel ?? undefined,
              privilegeKey: privilegeKey ?? undefined,
              password: password ?? undefined,
              channelPassword: channelPassword ?? undefined,
            }),
          ),
      },
    ],
  });
}

function watchConnectLinks(): void {
  // The same link also waits to be fetched: it is taken away, or a reload would ask again.
  onEvent('app:on-connect-url', (link) => {
    send('app:get-pending-connect-url');
    askConnectLink(link);
  });
  quietly(request('app:get-pending-connect-url').then((link) => link && askConnectLink(link)));
}

async function connectFavorites(): Promise<void> {
  if (!(await request('app:consume-startup-auto-connect'))) return;
  for (const bookmark of await request('bookmarks:list')) {
    if (bookmark.autoConnect) run(connect(bookmark));
  }
}
