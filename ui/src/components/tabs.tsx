import type { KeyboardEvent } from 'react';
import { t } from '../texts';

// Where an arrow key leads in a row of tabs or menus; beyond one end lies the other. Nowhere for other keys.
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
