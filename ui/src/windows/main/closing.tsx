import { useEffect } from 'react';
import { losses } from '../../actions/leaving';
import { tellLosses } from '../../actions/messages';
import { onEvent, quietly, request, send, tellWindow } from '../../backend/backend';
import { holdWindow } from '../../backend/closing';
import { hasUnsaved } from '../../components/unsaved';
import { isPrivate } from '../../stores/chat';
import { closeDialog, dialogs, openDialog, type OpenDialog } from '../../stores/dialogs';
import { wouldBeLost } from '../../stores/recording';
import { connections, type Server, serverById } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { Store, useStore } from '../../stores/store';
import { namesText, t } from '../../texts';
import { tellAfterHiding } from './openMicrophone';
import { along, named } from './ownPlace';

let isByCross = false;

// The × of the main window. Only this button may hide the window without a question, so that the program runs
// on in the background: a user who chooses "Quit" in a menu means it.
export function closeByCross(): void {
  isByCross = true;
  tellWindow('plugin:window|close');
}

// Private messages are stored nowhere else. So the program asks before it quits while some are unread, or
// while one of the user's own has not been delivered.
export function HoldUnread() {
  const { list } = useStore(connections);
  return list.map(({ id }) => <HoldUnreadOn key={id} server={serverById(id)!} />);
}

function HoldUnreadOn({ server }: { server: Server }) {
  const unread = useStore(server.chat.state, () => server.chat.unread(isPrivate));
  const hasUndelivered = useStore(server.chat.state, () => server.chat.hasUndelivered());
  const holds = unread > 0 || hasUndelivered;
  useEffect(() => (holds ? holdWindow() : undefined), [holds]);
  // after a new connection the backend has to be told again what the user would lose
  const state = useStore(server.status, (status) => status.state);
  useEffect(() => tellLosses(server), [server, unread, hasUndelivered, state]);
  return null;
}

// Asks the user whether the program may quit. The backend waits for the answer, so a "no" has to be sent,
// too.
export function watchQuitQuestion(): void {
  const answer = async (choice: { quit?: boolean; tray?: boolean }) => {
    await request('app:confirm-quit', choice);
    if (choice.tray) quietly(tellAfterHiding());
  };
  let ofUpdate: OpenDialog | undefined;
  onEvent('app:on-quit-unneeded', () => ofUpdate && closeDialog(ofUpdate));
  onEvent('app:on-quit-confirm', async ({ connected, unsaved: windows, forUpdate }) => {
    // The backend may list this window as unsaved only because of unread messages or a recording, which the
    // question names separately. So this window counts only if it has an unsaved form.
    const unsaved = windows.filter((title) => title !== document.title || hasUnsaved());
    const { closing } = settings.get();
    const mayHide = isByCross;
    isByCross = false;
    const lost = await losses().catch(() => []);
    if (closing === 'quit' && unsaved.length + lost.length === 0 && !wouldBeLost())
      return void answer({ quit: true });
    // Users forget that they still share their screen or camera behind a hidden window, so the question says
    // it. They may still hide the window: some do it to show a game.
    const shown = connections.get().list.flatMap(({ id }) => {
      const server = serverById(id)!;
      const lines = along(server);
      return lines.length > 0 ? [named(server, lines.join(' '))] : [];
    });
    if (closing === 'hide' && mayHide && shown.length === 0) return void answer({ tray: true });
    const always = new Store(false);
    const choose = (wanted: 'hide' | 'quit') => {
      if (always.get()) changeSettings({ closing: wanted });
      return answer(wanted === 'quit' ? { quit: true } : { tray: true });
    };
    openDialog({
      title: t('quit.title'),
      text: [
        ...shown,
        ...(forUpdate ? [t('quit.update')] : []),
        ...(connected ? [t('quit.text')] : []),
        ...lost,
        ...(wouldBeLost() ? [wouldBeLost()] : []),
        ...(unsaved.length > 0 ? [t('quit.unsaved', { windows: namesText(unsaved) })] : []),
      ].join(' '),
      isUnasked: forUpdate,
      dismissed: () => void answer({}),
      content: mayHide && shown.length === 0 && <Always isOn={always} />,
      buttons: [
        { label: t('common.cancel'), run: () => answer({}) },
        { label: t('quit.hide'), run: () => choose('hide') },
        { label: t('quit.confirm'), kind: 'danger', run: () => choose('quit') },
      ],
    });
    if (forUpdate) ofUpdate = dialogs.get().at(-1);
  });
  // If the page was loaded anew, its open question is gone. So the backend is told that the program does not
  // quit.
  send('app:confirm-quit', {});
}

function Always({ isOn }: { isOn: Store<boolean> }) {
  return (
    <label className="check">
      <input type="checkbox" checked={useStore(isOn)} onChange={({ target }) => isOn.set(target.checked)} />
      {t('quit.always')}
    </label>
  );
}
