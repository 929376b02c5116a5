import { useEffect, useRef } from 'react';
import { tryToConnect, closeFailed, inFront, isStillThere } from '../../actions/connect';
import { send, tellWindow } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/connection';
import { ConnectForm } from '../../components/connect/ConnectForm';
import { WindowFrame } from '../../components/WindowFrame';
import { dialogs } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

export default function ConnectWindow() {
  const content = useRef<HTMLDivElement>(null);
  // True if the user has tried to connect to another server in the active tab, and this has failed. The
  // previous server was disconnected, and the tab was closed. So the tab of a third server may be active now.
  // Further attempts open a new tab, because they would otherwise disconnect that server, too.
  const hasTakenPlace = useRef(false);

  // Connects. If that fails, this window stays open, so that the user can try again. The tab of the failed
  // attempt is closed, because the main window would show the same form there.
  async function connect(payload: ConnectPayload): Promise<void> {
    const before = payload.newTab ? undefined : await inFront();
    try {
      await tryToConnect(hasTakenPlace.current ? { ...payload, newTab: true } : payload);
    } catch (error) {
      await closeFailed(payload.address);
      if (before && !(await isStillThere(before))) hasTakenPlace.current = true;
      throw error;
    }
    tellWindow('plugin:window|close');
  }

  // The window is as tall as its content, but always tall enough for a dialog.
  const isAsked = useStore(dialogs, (open) => open.length > 0);
  const least = isAsked ? 300 : 150;
  function fit(): void {
    const box = content.current!;
    const around = innerHeight - box.parentElement!.clientHeight + 10;
    send('app:resize-current-window', { height: Math.max(least, box.offsetHeight + around) });
  }
  useEffect(fit, [least]);

  return (
    <WindowFrame title={t('connect.title')} className="connect-window" onlyClose>
      <div ref={content}>
        <ConnectForm connect={connect} onResize={fit} />
      </div>
    </WindowFrame>
  );
}
