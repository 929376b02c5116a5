import { useState } from 'react';
import { tellWindow } from '../backend/backend';

let showWaiting = () => false;

// Sets the function `show`, which is called when a saved form is about to close its window. Another route may
// be waiting for this window, because the form had unsaved input. `show` then opens this route and returns
// true, and the window stays open.
export const setNextContent = (show: () => boolean): void => void (showWaiting = show);

// Returns a function that closes the window after a form is saved. If the window shows another route by then,
// it stays open.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown && !showWaiting()) tellWindow('plugin:window|close');
  };
}
