import { useState } from 'react';
import { tellWindow } from '../backend/backend';

let showWaiting = () => false;

// Sets what happens instead of closing the window. While the user was writing, the program may have wanted to
// show something else in this window: `show` shows that now, and returns whether there was anything.
export const setNextContent = (show: () => boolean): void => void (showWaiting = show);

// For forms that close their window after their work. If the window shows something else by then, it stays
// open.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown && !showWaiting()) tellWindow('plugin:window|close');
  };
}
