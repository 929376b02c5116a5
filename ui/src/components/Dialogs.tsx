import './dialogs.css';
import { X } from 'lucide-react';
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { announced, dialogs, dismissNotice, notices, type OpenDialog } from '../stores/dialogs';
import { useStore } from '../stores/store';
import { t } from '../texts';

const DialogBox = lazy(() => import('./DialogBox'));

// Shows the dialogs and notices that other code asks for. Stands once in each window.
export function Dialogs() {
  const open = useStore(dialogs);
  // They come up one after the other: of two at once the first would take the second for a part of the window behind
  // it, and nobody could reach that one.
  const [newest, setNewest] = useState(-1);
  const next = open.find(({ key }) => key > newest);
  useFollowUps(open);
  return (
    <>
      <Suspense>
        {open
          .filter((dialog) => dialog.key <= newest || dialog === next)
          .map((dialog) => (
            <DialogBox
              key={dialog.key}
              dialog={dialog}
              isOnTop={dialog === open.at(-1)}
              onShown={() => setNewest(dialog.key)}
            />
          ))}
      </Suspense>
      <Notices hasTime={open.length === 0} />
      <Announced />
    </>
  );
}

// An answer may lead to another question. The dialog that closes behind it would take the focus along.
function useFollowUps(open: OpenDialog[]): void {
  const last = useRef(open);
  useEffect(() => {
    const top = open.at(-1);
    const isFollowUp = last.current.some((each) => top && each.key < top.key && !open.includes(each));
    last.current = open;
    if (!isFollowUp) return;
    const first = () => document.querySelector<HTMLElement>(`[data-first="${top!.key}"]`)?.focus();
    requestAnimationFrame(first); // after the one that closes
  }, [open]);
}

const Announced = () => (
  <div className="announced" role="log" data-live-announcer>
    {useStore(announced).map(({ key, text }) => (
      <p key={key}>{text}</p>
    ))}
  </div>
);

// What waits for an answer must not lie over a question that the user has before him.
function Notices({ hasTime }: { hasTime: boolean }) {
  const shown = useStore(notices).filter(({ isFailure, action }) => hasTime || isFailure || !action);
  return (
    <div className="notices" role="log" data-live-announcer>
      {shown.map(({ key, text, isFailure, action }) => (
        <div key={key} className={isFailure ? 'notice failed' : 'notice'}>
          <span>{text}</span>
          {action && (
            <button
              className="kq-btn"
              onClick={() => {
                dismissNotice(key);
                action.run();
              }}
            >
              {action.label}
            </button>
          )}
          <button className="notice-close" aria-label={t('common.close')} onClick={() => dismissNotice(key)}>
            <X size={14} />
          </button>
        </div>
      ))}
    </div>
  );
}
