import { Minus, Square, X } from 'lucide-react';
import type { PointerEvent, ReactNode } from 'react';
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

// For title bars: the pointer drags the window, except where it meets something to click.
export const titleBarHandlers = {
  onPointerDown(event: PointerEvent) {
    if (event.button === 0 && !onControl(event)) tellWindow('plugin:window|start_dragging');
  },
  onDoubleClick(event: { target: EventTarget }) {
    if (!onControl(event)) tellWindow('plugin:window|toggle_maximize');
  },
};
const onControl = ({ target }: { target: EventTarget }) =>
  (target as Element).closest('button, input, [role]') !== null;

interface WindowFrameProps extends WindowButtonsProps {
  title: string;
  className?: string;
  children: ReactNode;
}

// Every window but the main one: title bar and a body that scrolls.
export function WindowFrame({ title, className = '', onlyClose, children }: WindowFrameProps) {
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
