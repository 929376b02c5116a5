import { useState } from 'react';
import { tellWindow } from '../backend/backend';

let showWaiting = () => false;

// Sets what happens instead of closing the window. Its next content may have waited because the user had
// written something: `show` shows that content, and returns whether there was any.
export const insteadOfClosing = (show: () => boolean): void => void (showWaiting = show);

// For forms that close their window after their work. If the window shows something else by then, it stays
// open.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown && !showWaiting()) tellWindow('plugin:window|close');
  };
}
