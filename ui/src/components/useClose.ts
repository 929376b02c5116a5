import { useState } from 'react';
import { tellWindow } from '../backend/backend';

let showWaiting = () => false;

// Sets a function that runs before a form closes its window. If another route was waiting because of unsaved
// input, `show` opens that route and returns true, and the window stays open.
export const setNextContent = (show: () => boolean): void => void (showWaiting = show);

// Returns a function that closes the window after a form is saved. If the window shows another route by then,
// it stays open.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown && !showWaiting()) tellWindow('plugin:window|close');
  };
}
