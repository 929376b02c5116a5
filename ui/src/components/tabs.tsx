import type { KeyboardEvent } from 'react';
import { t } from '../texts';

// The tab or menu that an arrow key leads to. After the last comes the first, and the other way round.
// undefined for other keys.
export function neighbour<T>(row: T[], at: number, { key }: KeyboardEvent): T | undefined {
  const step = { ArrowRight: 1, ArrowLeft: -1 }[key];
  const direction = document.documentElement.dir === 'rtl' ? -1 : 1;
  return step === undefined ? undefined : row.at((at + step * direction) % row.length);
}

export function UnreadCount({ count, label }: { count: number; label?: string }) {
  if (count === 0) return null;
  return (
    <span className="count" role="img" aria-label={label ?? t('chat.unread', { count })}>
      {count > 99 ? '99+' : count}
    </span>
  );
}
