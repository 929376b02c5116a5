import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
import { changeSettings, settings } from '../../stores/settings';
import { t } from '../../texts';

interface DividerProps {
  part: 'tree' | 'info'; // the part whose width the divider changes
}

// The line between two parts of the main window. The user can drag it, move it with the arrow keys, and reset
// it with a double click.
export function Divider({ part }: DividerProps) {
  const line = useRef<HTMLDivElement>(null);
  const name = part === 'tree' ? 'treeWidth' : 'infoWidth';
  const box = () => document.querySelector(part === 'tree' ? '.voice-dock' : '.info-panel-shell')!;
  const width = () => box().getBoundingClientRect().width;
  // 1 if the part becomes wider when the user drags the divider to the right, else -1. Right-to-left
  // languages have the parts in the opposite order.
  const direction = () => (part === 'tree' ? 1 : -1) * (document.documentElement.dir === 'rtl' ? -1 : 1);
  const show = (pixels: number) =>
    line.current!.parentElement!.style.setProperty(`--${part}-width`, `${Math.round(pixels)}px`);
  const keep = () => changeSettings({ [name]: Math.round(width()) });

  function onPointerDown(event: PointerEvent<HTMLDivElement>): void {
    const element = event.currentTarget;
    const [start, from] = [event.clientX, width()];
    element.setPointerCapture(event.pointerId);
    element.onpointermove = ({ clientX }) => show(from + (clientX - start) * direction());
    element.onpointerup = element.onpointercancel = () => {
      element.onpointermove = element.onpointerup = element.onpointercancel = null;
      if (width() !== from) keep();
    };
  }
  function onKeyDown({ key }: KeyboardEvent): void {
    const step = { ArrowLeft: -16, ArrowRight: 16 }[key];
    if (!step) return;
    show(width() + step * direction());
    keep();
  }
  return (
    <div
      ref={line}
      className={`divider ${part}`}
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-valuenow={settings.get()[name]}
      aria-label={t(`divider.${part}`)}
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
      onDoubleClick={() => changeSettings({ [name]: 0 })}
    />
  );
}
