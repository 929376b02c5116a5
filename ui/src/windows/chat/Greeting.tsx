import { X } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import type { Server } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { Markup } from '../../components/markup/Markup';

const mostKept = 200; // servers

// Another greeting has another one, as good as always.
const markOf = (text: string): number =>
  [...text].reduce((mark, letter) => (mark * 31 + letter.codePointAt(0)!) | 0, 0);

function putAway({ address }: Server, text: string): void {
  const others = Object.entries(settings.get().greetingsRead).filter(([each]) => each !== address);
  changeSettings({
    greetingsRead: Object.fromEntries([...others.slice(1 - mostKept), [address, markOf(text)]]),
  });
}

// What the server has to say to everybody who comes, until the reader puts it away. Once it says something else it is
// there again.
export function Greeting({ server }: { server: Server }) {
  const { info } = useStore(server.status);
  const read = useStore(settings, ({ greetingsRead }) => greetingsRead[server.address]);
  const text = [info?.welcomeMessage, info?.hostMessageMode === 1 && info.hostMessage]
    .filter(Boolean)
    .join('\n');
  const isShown = text.trim() !== '' && read !== markOf(text);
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
        onClick={() => putAway(server, text)}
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
