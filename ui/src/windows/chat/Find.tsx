import { ChevronDown, ChevronUp, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useReducer, useRef } from 'react';
import { folded, searchFor } from '../../components/search';
import type { Chat, Conversation } from '../../stores/chat';
import { t } from '../../texts';
import { spoken } from './spoken';

// Highlights the words wherever they are in a line. The returned function removes the highlights.
function markWords(line: HTMLElement, words: string[]): () => void {
  const marks = document.createElement('div');
  marks.className = 'found-words';
  const { left, top } = line.getBoundingClientRect();
  const mark = (node: Node, begin: number, end: number) => {
    const range = document.createRange();
    range.setStart(node, begin);
    range.setEnd(node, end);
    for (const { x, y, width, height } of range.getClientRects()) {
      const { style } = marks.appendChild(document.createElement('span'));
      style.cssText = `left: ${x - left}px; top: ${y - top}px; width: ${width}px; height: ${height}px`;
    }
  };
  const walker = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    // The search ignores accents, for example. So it runs in a simplified copy of the text, which may have
    // another length. `places` has the original position of each letter in this copy.
    let text = '';
    const places: number[] = [];
    for (const { 0: letter, index } of node.nodeValue!.matchAll(/\P{M}\p{M}*/gu)) {
      const plain = folded(letter);
      text += plain;
      places.push(...Array<number>(plain.length).fill(index));
    }
    places.push(node.nodeValue!.length);
    for (const word of words)
      for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length))
        mark(node, places[at]!, places[at + word.length]!);
  }
  line.append(marks);
  return () => marks.remove();
}

// The search bar for the open conversation. It searches from the newest message upwards.
export function Find({
  chat,
  text,
  conversation,
}: {
  chat: Chat;
  text: string;
  conversation?: Conversation;
}) {
  // The key of the message that is the current match. Its index in the results would change when new messages
  // arrive.
  const shown = useRef<number | null>(null);
  const [, draw] = useReducer((n: number) => n + 1, 0);
  const isFound = searchFor(text);
  const found = text.trim()
    ? (conversation?.lines ?? []).filter((line) => isFound(folded(spoken(line)))).reverse()
    : [];
  const at = Math.max(
    0,
    found.findIndex(({ key }) => key === shown.current),
  );
  const line = found[at]?.key;
  shown.current = line ?? null;

  useEffect(() => {
    const element = document.getElementById(`line-${line}`);
    if (!element) return;
    element.scrollIntoView({ block: 'center' });
    let forget = () => {};
    const observer = new ResizeObserver(() => {
      forget();
      forget = markWords(element, folded(text).split(/\s+/).filter(Boolean));
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      forget();
    };
  }, [line, text]);

  function go(step: number): void {
    shown.current = found[(at + step + found.length) % found.length]?.key ?? null;
    draw();
  }
  function onKeyDown(event: KeyboardEvent): void {
    // Enter on a button presses the button and does not go to the next match.
    if (event.key === 'Enter' && !(event.target instanceof HTMLInputElement)) return;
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
          shown.current = null;
          chat.search.set(event.target.value);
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
