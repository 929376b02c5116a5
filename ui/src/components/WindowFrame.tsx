import { Minus, Square, X } from 'lucide-react';
import { type MouseEvent, type ReactNode, useEffect } from 'react';
import { finishWork, isAtWork } from '../actions/oneByOne';
import { onEvent, tellWindow } from '../backend/backend';
import { closeHeldBy } from '../backend/closing';
import { Dialogs } from './Dialogs';
import { Guarded } from './Guarded';
import { keepFocusOnClick } from './keepFocus';
import { dialogs, openDialog } from '../stores/dialogs';
import { t } from '../texts';
import { hasUnsaved } from './unsaved';

interface WindowButtonsProps {
  onlyClose?: boolean;
  close?: () => void;
}

// Milliseconds that a closing window waits for running work before it asks the user. Most work is finished by
// then, so that no question is needed.
const usualWork = 500;
const closeNow = () => tellWindow('plugin:window|close');

let isAsked = () => false; // whether the dialog "close without saving?" is open

// Closes the window. If something is unsaved, a dialog asks the user first, and the window is restored if it
// was minimised. This dialog does not wait for other open dialogs, because these may never close.
async function closeAsking(): Promise<void> {
  leaveField();
  if (isAtWork()) await finishWork(usualWork);
  if (!isAsked()) askOrClose();
  if (!isAsked()) return;
  tellWindow('plugin:window|unminimize');
  tellWindow('plugin:window|set_focus');
}

function askOrClose(): void {
  if (isAtWork())
    isAsked = openDialog({
      title: t('unsaved.workTitle'),
      text: t('unsaved.workText'),
      buttons: [{ label: t('common.cancel') }, { label: t('common.close'), kind: 'danger', run: closeNow }],
    });
  else if (hasUnsaved())
    isAsked = openDialog({
      title: t('unsaved.title'),
      text: t('unsaved.closing'),
      buttons: [{ label: t('unsaved.keep') }, { label: t('unsaved.discard'), kind: 'danger', run: closeNow }],
    });
  else closeNow();
}

// Takes the focus out of the current field: some fields store their text only when they lose the focus.
function leaveField(): void {
  if (!hasUnsaved()) (document.activeElement as HTMLElement | null)?.blur();
}

// The Tab key skips these buttons, as in the desktop's own window frames: the desktop has shortcuts for them.
export function WindowButtons({ onlyClose = false, close = closeAsking }: WindowButtonsProps) {
  return (
    <div className="window-buttons">
      {!onlyClose && (
        <>
          <button
            tabIndex={-1}
            aria-label={t('window.minimize')}
            onMouseDown={keepFocusOnClick}
            onClick={() => tellWindow('plugin:window|minimize')}
          >
            <Minus size={16} />
          </button>
          <button
            tabIndex={-1}
            aria-label={t('window.maximize')}
            onMouseDown={keepFocusOnClick}
            onClick={() => tellWindow('plugin:window|toggle_maximize')}
          >
            <Square size={12} />
          </button>
        </>
      )}
      <button className="close" tabIndex={-1} aria-label={t('window.close')} onClick={close}>
        <X size={16} />
      </button>
    </div>
  );
}

// Event handlers for title bars. The user can drag the window, and maximise it by a double click. Dragging
// starts with the first mouse movement, not with the click. Otherwise the window system might start it after
// the user has released the button. The window would then follow the pointer until the next click.
export const titleBarHandlers = {
  onMouseDown({ button, detail, target }: MouseEvent) {
    if (button !== 0 || (target as Element).closest('button, input, [role]')) return;
    if (detail === 2) return tellWindow('plugin:window|toggle_maximize');
    window.addEventListener(
      'mousemove',
      ({ buttons }) => {
        if (buttons === 1) tellWindow('plugin:window|start_dragging');
      },
      { once: true },
    );
  },
};

interface WindowFrameProps extends WindowButtonsProps {
  title: string;
  className?: string;
  children: ReactNode;
}

// The frame of every window but the main one: a title bar and a body that scrolls. Escape closes the window,
// and asks first if something is unsaved.
export function WindowFrame({ title, className = '', onlyClose, children }: WindowFrameProps) {
  useEffect(() => closeHeldBy(() => void closeAsking()), []);
  useEffect(() => onEvent('app:on-quit-wanted', leaveField), []);
  useEffect(() => {
    const close = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.defaultPrevented && dialogs.get().length === 0) void closeAsking();
    };
    window.addEventListener('keydown', close);
    return () => window.removeEventListener('keydown', close);
  }, []);
  return (
    <div className={`kq-window ${className}`}>
      <header className="kq-window-titlebar" {...titleBarHandlers}>
        <h1>{title}</h1>
        <WindowButtons onlyClose={onlyClose} />
      </header>
      <main className="kq-window-body">
        <Guarded>{children}</Guarded>
      </main>
      <Dialogs />
    </div>
  );
}

// An error notice in a window frame, for a window that cannot be drawn. The frame still works: the user can
// close the window, and the program can quit.
export const BrokenWindow = ({ children }: { children: ReactNode }) => (
  <WindowFrame title="Talvori KQ">{children}</WindowFrame>
);
