import { useState } from 'react';
import { tellWindow } from '../backend/backend';

let showWaiting = () => false;

// For what the window shall show next, and what waits because the user has written something: `show` tells whether
// there was any.
export const insteadOfClosing = (show: () => boolean): void => void (showWaiting = show);

// For a form that closes its window when its work is done. The window may show something else by then, and that stays.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown && !showWaiting()) tellWindow('plugin:window|close');
  };
}
