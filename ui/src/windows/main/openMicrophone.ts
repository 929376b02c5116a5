import { callUser } from '../../actions/desktopNotice';
import { quietly, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { connections, tabName } from '../../stores/servers';
import { voice } from '../../stores/voice';
import { t } from '../../texts';

const patience = 3000; // ms that a window may take to show

// Who starts the program at login, and lets it connect by itself, may be heard before he has seen a window.
export function tellOpenMicrophone(): void {
  if (!document.hidden) return;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const forget = voice.subscribe(() => {
    if (voice.get()?.microphoneConnectionId) timer ??= setTimeout(() => quietly(tell()), patience);
  });
  const hasSeen = new Promise<void>((resolve) =>
    document.addEventListener('visibilitychange', () => resolve(), { once: true }),
  );
  void hasSeen.then(() => {
    forget();
    clearTimeout(timer);
  });
  async function tell(): Promise<void> {
    timer = undefined;
    const { list } = connections.get();
    const server = list.find(({ id }) => id === voice.get()?.microphoneConnectionId);
    if (!server || voice.get()?.pushToTalk) return;
    forget();
    const notice = await callUser(
      t('voice.status.open'),
      t('voice.elsewhereNamed', { server: tabName(server, list) }),
    );
    if (notice) notice.onclick = () => run(request('app:focus-main-window'));
    void hasSeen.then(() => notice?.close());
  }
}
