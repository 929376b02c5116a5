import './news.css';
import { Newspaper } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Button, Dialog, DialogTrigger, Popover } from 'react-aria-components';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import type { NewsEntry } from './channels';
import { news, openNews } from './news';

const turnEvery = 20_000;

// Shows news in the status bar, one item at a time, changing slowly. A click on the number opens the list of
// all news.
export function News() {
  const list = useStore(news);
  const [turn, setTurn] = useState(0);
  const line = useRef<HTMLDivElement>(null);
  const hasTurns = list.length > 1;
  useEffect(() => {
    if (!hasTurns) return;
    const timer = setInterval(() => {
      // The news item does not change while the pointer or the keyboard focus is on it.
      if (!document.hidden && !line.current?.matches(':hover, :focus-within')) setTurn((now) => now + 1);
    }, turnEvery);
    return () => clearInterval(timer);
  }, [hasTurns]);
  const at = turn % list.length;
  const entry = list[at];
  const place = `${at + 1}/${list.length}`;
  if (!entry) return null;
  return (
    <div ref={line} className="status-news" role="group" aria-label={t('news.label')}>
      <Newspaper size={13} aria-hidden />
      <Entry entry={entry} />
      {hasTurns && (
        <DialogTrigger>
          <Button className="status-button news-count" aria-label={`${place}, ${t('news.all')}`}>
            {place}
          </Button>
          <Popover className="menu-popover news-popover" placement="top">
            <Dialog aria-label={t('news.label')}>
              <ul>
                {list.map((each, index) => (
                  <li key={index}>
                    <Entry entry={each} />
                  </li>
                ))}
              </ul>
            </Dialog>
          </Popover>
        </DialogTrigger>
      )}
    </div>
  );
}

function Entry({ entry }: { entry: NewsEntry }) {
  const { text, action } = entry;
  if (action === 'none') return <bdi title={text}>{text}</bdi>;
  return (
    <button className="link-btn" title={text} onClick={() => openNews(entry)}>
      <bdi>{text}</bdi>
    </button>
  );
}
