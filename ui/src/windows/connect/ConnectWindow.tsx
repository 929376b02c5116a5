import { useRef } from 'react';
import { attempt } from '../../actions/connect';
import { send, tellWindow } from '../../backend/backend';
import { ConnectForm } from '../../components/connect/ConnectForm';
import { WindowFrame } from '../../components/WindowFrame';
import { t } from '../../texts';

export default function ConnectWindow() {
  const content = useRef<HTMLDivElement>(null);

  // The window is as tall as what it shows.
  function fit(): void {
    const box = content.current!;
    const around = innerHeight - box.parentElement!.clientHeight + 10;
    send('app:resize-current-window', { height: Math.max(150, box.offsetHeight + around) });
  }

  return (
    <WindowFrame title={t('connect.title')} className="connect-window" onlyClose>
      <div ref={content}>
        <ConnectForm
          connect={(payload) => attempt(payload).then(() => tellWindow('plugin:window|close'))}
          onResize={fit}
        />
      </div>
    </WindowFrame>
  );
}
