import './poke.css';
import { ExternalLink, Zap } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { visitFromElsewhere } from '../../actions/people';
import { onEvent, request, send, tellWindow } from '../../backend/backend';
import { EmptyState } from '../../components/EmptyState';
import { Markup } from '../../components/markup/Markup';
import { ShortDate } from '../../components/ShortDate';
import { useCalmRows } from '../../components/useCalmRows';
import { WindowFrame } from '../../components/WindowFrame';
import { privateId } from '../../stores/chat';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';
import type { Poke } from './channels';
import { spokenPoke } from './spokenPoke';

const partnerOf = ({ invokerUid, invokerId }: Poke) => privateId(invokerUid, invokerId);
const keyOf = ({ timestamp, invokerId }: Poke) => `${timestamp} ${invokerId}`;
// React needs a unique key for each row. Several pokes may have the same author and timestamp, so they are
// numbered, beginning with the oldest. A poke keeps its number when new pokes arrive.
const keysOf = (pokes: Poke[]): string[] =>
  pokes.map((poke, i) => {
    const key = keyOf(poke);
    return `${key} ${pokes.slice(i + 1).filter((older) => keyOf(older) === key).length}`;
  });
const placeOf = ({ connectionId, address }: Poke) => ({ connectionId: connectionId!, address: address! });

// The window with all received pokes. Closing it removes the pokes and hides the window until the next poke.
export default function PokeWindow() {
  const [all, setPokes] = useState<Poke[]>([]);
  // While the user aims at "Reply", new pokes are held back. Otherwise the rows would move, and the user
  // would reply to the wrong person.
  const { rows: pokes, onPointerMove } = useCalmRows(all, String(all.length === 0));
  const content = useRef<HTMLDivElement>(null);
  const keys = keysOf(pokes);

  useEffect(() => {
    run(request('app:get-poke-received-list').then(setPokes));
    return onEvent('app:on-poke-received-updated', setPokes);
  }, []);
  useLayoutEffect(() => {
    const around = 36 + 18;
    if (pokes.length > 0) {
      send('app:resize-current-window', {
        height: Math.min(420, Math.max(148, content.current!.offsetHeight + around)),
        keepsTop: true, // otherwise this window would also grow upwards, over the main window's buttons
      });
    }
  }, [pokes]);

  // When the user returns to this window, the newest poke gets the focus. But if no poke has arrived since
  // their last visit, the focus stays where it was.
  const begun = useRef<string | undefined>(undefined);
  useEffect(() => {
    const begin = () => {
      const newest = pokes[0] ? keyOf(pokes[0]) : '';
      if (newest !== begun.current)
        content.current!.querySelector<HTMLElement>('[tabindex]')?.focus({ preventScroll: true });
      begun.current = newest;
    };
    window.addEventListener('focus', begin);
    return () => window.removeEventListener('focus', begin);
  }, [pokes]);

  // After the user has answered a poke, closes the window if there are only pokes by the same person.
  // Otherwise it would cover the conversation.
  function leave(poke: Poke): void {
    if (all.every((each) => partnerOf(each) === partnerOf(poke))) tellWindow('plugin:window|close');
  }

  return (
    <WindowFrame title={t('poke.receivedTitle')} className="poke" onlyClose>
      <div ref={content}>
        <ul onPointerMove={onPointerMove} onPointerDown={onPointerMove}>
          {pokes.map((poke, i) => (
            <li key={keys[i]} tabIndex={0} aria-label={spokenPoke(poke)}>
              <Zap size={16} aria-hidden />
              <div>
                <strong>{poke.invokerName}</strong>
                <span className="hint">
                  {poke.serverName} ·{' '}
                  <time>
                    <ShortDate at={poke.timestamp} />
                  </time>
                </span>
                <p className="markup" dir="auto">
                  {poke.message ? <Markup text={poke.message} /> : t('poke.noMessage')}
                </p>
              </div>
              {poke.connectionId && (
                <>
                  <button
                    className="kq-btn"
                    aria-label={`${t('poke.answer')}: ${poke.invokerName}`}
                    onClick={() => {
                      visitFromElsewhere({
                        ...placeOf(poke),
                        writeTo: partnerOf(poke),
                        partner: poke.invokerName,
                      });
                      leave(poke);
                    }}
                  >
                    {t('poke.answer')}
                  </button>
                  <button
                    className="icon-btn"
                    title={t('serverTabs.goTo')}
                    aria-label={`${t('serverTabs.goTo')}: ${poke.serverName}`}
                    onClick={() => {
                      visitFromElsewhere(placeOf(poke));
                      leave(poke);
                    }}
                  >
                    <ExternalLink size={15} />
                  </button>
                </>
              )}
            </li>
          ))}
        </ul>
        {pokes.length === 0 && (
          <div role="note" aria-label={t('poke.none')} tabIndex={-1}>
            <EmptyState Icon={Zap}>{t('poke.none')}</EmptyState>
          </div>
        )}
      </div>
    </WindowFrame>
  );
}
