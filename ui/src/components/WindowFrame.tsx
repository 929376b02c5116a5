import { Minus, Square, X } from 'lucide-react';
import { type MouseEvent, type ReactNode, useEffect } from 'react';
import { tellWindow } from '../backend/backend';
import { Dialogs } from './Dialogs';
import { t } from '../texts';

interface WindowButtonsProps {
  onlyClose?: boolean;
}

export function WindowButtons({ onlyClose = false }: WindowButtonsProps) {
  return (
    <div className="window-buttons">
      {!onlyClose && (
        <>
          <button aria-label={t('window.minimize')} onClick={() => tellWindow('plugin:window|minimize')}>
            <Minus size={16} />
          </button>
          <button
            aria-label={t('window.maximize')}
            onClick={() => tellWindow('plugin:window|toggle_maximize')}
          >
            <Square size={12} />
          </button>
        </>
      )}
      <button
        className="close"
        aria-label={t('window.close')}
        onClick={() => tellWindow('plugin:window|close')}
      >
        <X size={16} />
      </button>
    </div>
  );
}

// For title bars: the pointer drags the window, and a second click maximises it, except where there is something
// to click. Both are told at the press: the window system takes the rest of a drag away from the page.
export const titleBarHandlers = {
  onMouseDown({ button, detail, target }: MouseEvent) {
    if (button !== 0 || (target as Element).closest('button, input, [role]')) return;
    tellWindow(detail === 2 ? 'plugin:window|toggle_maximize' : 'plugin:window|start_dragging');
  },
};

interface WindowFrameProps extends WindowButtonsProps {
  title: string;
  className?: string;
  children: ReactNode;
}

// Every window but the main one: title bar and a body that scrolls. Escape closes those that can only be closed.
export function WindowFrame({ title, className = '', onlyClose, children }: WindowFrameProps) {
  useEffect(() => {
    const close = ({ key }: KeyboardEvent) =>
      onlyClose && key === 'Escape' && tellWindow('plugin:window|close');
    window.addEventListener('keydown', close);
    return () => window.removeEventListener('keydown', close);
  }, [onlyClose]);
  return (
    <div className={`kq-window ${className}`}>
      <header className="kq-window-titlebar" {...titleBarHandlers}>
        <h1>{title}</h1>
        <WindowButtons onlyClose={onlyClose} />
      </header>
      <main className="kq-window-body">{children}</main>
      <Dialogs />
    </div>
  );
}
