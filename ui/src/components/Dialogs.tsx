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
  // Adds new dialogs one by one. When a dialog opens, React Aria disables everything outside of it. If two
  // dialogs opened together, the first one would also disable the second.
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

// A button of a dialog can open a second dialog, which must get the focus. But when the first dialog closes,
// React Aria moves the focus elsewhere. So this hook then moves the focus to the second dialog.
function useFollowUps(open: OpenDialog[]): void {
  const last = useRef(open);
  useEffect(() => {
    const top = open.at(-1);
    const isFollowUp = last.current.some((each) => top && each.key < top.key && !open.includes(each));
    last.current = open;
    if (!isFollowUp) return;
    const first = () => document.querySelector<HTMLElement>(`[data-first="${top!.key}"]`)?.focus();
    requestAnimationFrame(first); // waits until the closed dialog has moved the focus
  }, [open]);
}

const Announced = () => (
  <div className="announced" role="log" data-live-announcer>
    {useStore(announced).map(({ key, text }) => (
      <p key={key}>{text}</p>
    ))}
  </div>
);

// Notices with a button are hidden while a dialog is open, because they could cover it. Error messages are
// always visible.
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
