import { X } from 'lucide-react';
import type { Server } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { Markup } from '../../components/markup/Markup';

// What the server has to say to everybody who comes, until the reader puts it away.
export function Greeting({ server }: { server: Server }) {
  const { info } = useStore(server.status);
  const read = useStore(server.greetingRead);
  const text = [info?.welcomeMessage, info?.hostMessageMode === 1 && info.hostMessage]
    .filter(Boolean)
    .join('\n');
  if (!text.trim() || read === text) return null;
  return (
    <aside className="greeting" aria-label={t('greeting.label')}>
      <div dir="auto">
        <Markup text={text} isStop={false} />
      </div>
      <button
        className="icon-btn"
        aria-label={t('common.close')}
        title={t('common.close')}
        onClick={() => server.greetingRead.set(text)}
      >
        <X size={14} />
      </button>
    </aside>
  );
}
