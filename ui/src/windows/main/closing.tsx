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

// Called for the close button (×) of the main window. Depending on the settings, it only hides the window,
// and the program keeps running. "Quit" in a menu always ends the program.
export function closeByCross(): void {
  isByCross = true;
  tellWindow('plugin:window|close');
}

// Makes the program ask before it quits if there are unread or undelivered private messages. They are not
// stored anywhere and would be lost.
export function HoldUnread() {
  const { list } = useStore(connections);
  return list.map(({ id }) => <HoldUnreadOn key={id} server={serverById(id)!} />);
}

function HoldUnreadOn({ server }: { server: Server }) {
  const unread = useStore(server.chat.state, () => server.chat.unread(isPrivate));
  const hasUndelivered = useStore(server.chat.state, () => server.chat.hasUndelivered());
  const holds = unread > 0 || hasUndelivered;
  useEffect(() => (holds ? holdWindow() : undefined), [holds]);
  // the effect below also depends on `state`, which changes with each login: the backend must then be told
  // again about unread messages
  const state = useStore(server.status, (status) => status.state);
  useEffect(() => tellLosses(server), [server, unread, hasUndelivered, state]);
  return null;
}

// Shows the dialog "quit the program?". The backend waits for an answer, so it also has to be told when the
// user cancels.
export function watchQuitQuestion(): void {
  const answer = async (choice: { quit?: boolean; tray?: boolean }) => {
    await request('app:confirm-quit', choice);
    if (choice.tray) quietly(tellAfterHiding());
  };
  let ofUpdate: OpenDialog | undefined;
  onEvent('app:on-quit-unneeded', () => ofUpdate && closeDialog(ofUpdate));
  onEvent('app:on-quit-confirm', async ({ connected, unsaved: windows, forUpdate }) => {
    // `windows` has the titles of all windows in which the user could lose something. In the main window,
    // this can be unsaved input, unread messages or a recording. The dialog has separate lines for messages
    // and recordings. So the main window only stays in the list if it has unsaved input.
    const unsaved = windows.filter((title) => title !== document.title || hasUnsaved());
    const { closing } = settings.get();
    const mayHide = isByCross;
    isByCross = false;
    const lost = await losses().catch(() => []);
    if (closing === 'quit' && unsaved.length + lost.length === 0 && !wouldBeLost())
      return void answer({ quit: true });
    // If the user is sharing a screen or camera, the dialog says so, because they may forget that once the
    // window is hidden. They can still hide the window, for example to show a game.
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
  // If the page was reloaded, the dialog "quit the program?" has disappeared, but the backend may still wait
  // for an answer. So tell it that the user has cancelled.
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
