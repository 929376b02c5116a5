import { useRef } from 'react';
import { attempt, closeFailed } from '../../actions/connect';
import { send, tellWindow } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/connection';
import { ConnectForm } from '../../components/connect/ConnectForm';
import { WindowFrame } from '../../components/WindowFrame';
import { isSameServer } from '../../stores/serverAddress';
import { t } from '../../texts';

export default function ConnectWindow() {
  const content = useRef<HTMLDivElement>(null);
  const tried = useRef('');

  // Whoever corrects the address no longer needs the tab of the wrong one.
  async function connect(payload: ConnectPayload): Promise<void> {
    if (!isSameServer(payload.address, tried.current)) await closeFailed(tried.current);
    tried.current = payload.address;
    await attempt(payload);
    tellWindow('plugin:window|close');
  }

  // The window is as tall as what it shows.
  function fit(): void {
    const box = content.current!;
    const around = innerHeight - box.parentElement!.clientHeight + 10;
    send('app:resize-current-window', { height: Math.max(150, box.offsetHeight + around) });
  }

  return (
    <WindowFrame title={t('connect.title')} className="connect-window" onlyClose>
      <div ref={content}>
        <ConnectForm connect={connect} onResize={fit} />
      </div>
    </WindowFrame>
  );
}
