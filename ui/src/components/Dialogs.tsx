import './dialogs.css';
import { X } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { announced, dialogs, dismissNotice, notices } from '../stores/dialogs';
import { useStore } from '../stores/store';
import { t } from '../texts';

const DialogBox = lazy(() => import('./DialogBox'));

// Shows the dialogs and notices that other code asks for. Stands once in each window.
export function Dialogs() {
  const open = useStore(dialogs);
  return (
    <>
      <Suspense>
        {open.map((dialog) => (
          <DialogBox key={dialog.key} dialog={dialog} isOnTop={dialog === open.at(-1)} />
        ))}
      </Suspense>
      <Notices hasTime={open.length === 0} />
      <Announced />
    </>
  );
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
