import { useState } from 'react';
import { tellWindow } from '../backend/backend';

// For a form that closes its window when its work is done. The window may show something else by then, and that stays.
export function useClose(): () => void {
  const [shown] = useState(location.hash);
  return () => {
    if (location.hash === shown) tellWindow('plugin:window|close');
  };
}
