import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { folded, searchFor } from '../../components/search';
import type { Chat, Conversation, Line } from '../../stores/chat';
import { t } from '../../texts';

const textOf = (line: Line): string =>
  line.kind === 'message' ? `${line.message.author} ${line.message.text}` : line.entry.text;

// Looks through the open conversation, from its end upwards.
export function Find({
  chat,
  text,
  conversation,
}: {
  chat: Chat;
  text: string;
  conversation?: Conversation;
}) {
  const [at, setAt] = useState(0);
  const isFound = searchFor(text);
  const found = text.trim()
    ? (conversation?.lines ?? []).filter((line) => isFound(folded(textOf(line)))).reverse()
    : [];
  const line = found[Math.min(at, found.length - 1)]?.key;

  useEffect(() => {
    const element = document.getElementById(`line-${line}`);
    element?.scrollIntoView({ block: 'center' });
    element?.classList.add('found');
    return () => element?.classList.remove('found');
  }, [line]);

  const go = (step: number) => found.length > 0 && setAt((at + step + found.length) % found.length);
  function onKeyDown(event: KeyboardEvent): void {
    const step = { Enter: event.shiftKey ? -1 : 1, ArrowUp: 1, ArrowDown: -1 }[event.key];
    if (step) go(step);
    else if (event.key === 'Escape') close();
    else return;
    event.preventDefault();
  }
  function close(): void {
    chat.search.set(null);
    chat.wantsToWrite.set(true);
  }

  return (
    <div className="chat-find" role="search" onKeyDown={onKeyDown}>
      <input
        type="text"
        autoFocus
        value={text}
        aria-label={t('find.label')}
        placeholder={t('find.label')}
        onChange={(event) => {
          chat.search.set(event.target.value);
          setAt(0);
        }}
      />
      <span role="status">
        {text.trim() &&
          (found.length > 0 ? t('find.count', { at: at + 1, count: found.length }) : t('find.none'))}
      </span>
      <button className="icon-btn" aria-label={t('find.up')} title={t('find.up')} onClick={() => go(1)}>
        <ChevronUp size={15} />
      </button>
      <button className="icon-btn" aria-label={t('find.down')} title={t('find.down')} onClick={() => go(-1)}>
        <ChevronDown size={15} />
      </button>
      <button className="icon-btn" aria-label={t('common.close')} title={t('common.close')} onClick={close}>
        <X size={15} />
      </button>
    </div>
  );
}
