import { useState } from 'react';
import { tellWindow } from '../backend/backend';

let showWaiting = () => false;

// Sets the function `show`. It is called when a form was saved and its window is about to close. The user may
// have opened other content in this window, which has to wait while there is unsaved input. If such content
// is waiting, `show` displays it and returns true, and the window stays open.
export const setNextContent = (show: () => boolean): void => void (showWaiting = show);

// Returns a function that closes the window after its form was saved. If the window shows other content by
// then, it stays open.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown && !showWaiting()) tellWindow('plugin:window|close');
  };
}
