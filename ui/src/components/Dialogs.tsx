import './dialogs.css';
import { X } from 'lucide-react';
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { announced, dialogs, dismissNotice, notices, type OpenDialog } from '../stores/dialogs';
import { useStore } from '../stores/store';
import { t } from '../texts';

const DialogBox = lazy(() => import('./DialogBox'));

// Shows the dialogs and notices that other code opens. Each window has this component once.
export function Dialogs() {
  const open = useStore(dialogs);
  // Dialogs are mounted one after the other. If two were mounted at once, the first would take the second for
  // a part of the window behind it and make it unreachable.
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

// An answer may open another dialog. The first dialog then takes the focus away as it closes, so this gives
// the focus to the new one.
function useFollowUps(open: OpenDialog[]): void {
  const last = useRef(open);
  useEffect(() => {
    const top = open.at(-1);
    const isFollowUp = last.current.some((each) => top && each.key < top.key && !open.includes(each));
    last.current = open;
    if (!isFollowUp) return;
    const first = () => document.querySelector<HTMLElement>(`[data-first="${top!.key}"]`)?.focus();
    requestAnimationFrame(first); // after the closing dialog has moved the focus
  }, [open]);
}

const Announced = () => (
  <div className="announced" role="log" data-live-announcer>
    {useStore(announced).map(({ key, text }) => (
      <p key={key}>{text}</p>
    ))}
  </div>
);

// Notices with a button wait until all dialogs are closed, so that they do not cover a question. Failures do
// not wait.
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
