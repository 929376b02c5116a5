import { X } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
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
  const isShown = text.trim() !== '' && read !== text;
  const box = useRef<HTMLElement>(null);
  useNoticesBelow(box, isShown);
  if (!isShown) return null;
  return (
    <aside ref={box} className="greeting" aria-label={t('greeting.label')}>
      <div dir="auto">
        <Markup text={text} isOfServer isStop={false} />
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

// What has just happened is told below it: whoever comes to a server reads both.
function useNoticesBelow(box: RefObject<HTMLElement | null>, isShown: boolean): void {
  useEffect(() => {
    if (!isShown) return;
    const { style } = document.documentElement;
    const look = new ResizeObserver(() =>
      style.setProperty('--greeting-end', `${box.current?.getBoundingClientRect().bottom ?? 0}px`),
    );
    look.observe(box.current!);
    look.observe(box.current!.parentElement!); // it moves with the chat
    return () => {
      look.disconnect();
      style.removeProperty('--greeting-end');
    };
  }, [isShown]);
}
