import { X } from 'lucide-react';
import { type RefObject, useEffect, useRef } from 'react';
import type { Server } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { Markup } from '../../components/markup/Markup';

const mostKept = 200; // number of servers for which a closed welcome message is remembered

// A hash of the server's welcome message. It is stored when the user closes the message. If the hash is
// different later, the server has changed the text.
const hashOf = (text: string): number =>
  [...text].reduce((mark, letter) => (mark * 31 + letter.codePointAt(0)!) | 0, 0);

function putAway({ address }: Server, text: string): void {
  const others = Object.entries(settings.get().greetingsRead).filter(([each]) => each !== address);
  changeSettings({
    greetingsRead: Object.fromEntries([...others.slice(1 - mostKept), [address, hashOf(text)]]),
  });
}

// The server's greeting for everybody who connects. It is shown until the user closes it, and again once the
// server changes the text.
export function Greeting({ server }: { server: Server }) {
  const { info } = useStore(server.status);
  const read = useStore(settings, ({ greetingsRead }) => greetingsRead[server.address]);
  const text = [info?.welcomeMessage, info?.hostMessageMode === 1 && info.hostMessage]
    .filter(Boolean)
    .join('\n');
  const isShown = text.trim() !== '' && read !== hashOf(text);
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

// Stores where the welcome message ends, in `--greeting-end`. Notices are shown below that position, so that
// they do not cover the message.
function useNoticesBelow(box: RefObject<HTMLElement | null>, isShown: boolean): void {
  useEffect(() => {
    if (!isShown) return;
    const { style } = document.documentElement;
    const look = new ResizeObserver(() =>
      style.setProperty('--greeting-end', `${box.current?.getBoundingClientRect().bottom ?? 0}px`),
    );
    look.observe(box.current!);
    // The welcome message also moves when the chat gets another size, so observe the size of the chat, too.
    look.observe(box.current!.parentElement!);
    return () => {
      look.disconnect();
      style.removeProperty('--greeting-end');
    };
  }, [isShown]);
}
