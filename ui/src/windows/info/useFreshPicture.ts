import { useEffect, useState } from 'react';

// The shortest and the longest time between two requests for the picture, in seconds. The upper limit is
// needed because browser timers fire at once if their delay is too large.
const [shortest, longest] = [30, 86_400];

// Loads the picture at `address` again every `interval` seconds (0 = never) while the window is visible.
// Returns the last picture until the next one is loaded, and null until there is one.
export function useFreshPicture(address: string | null, interval: number): string | null {
  const [shown, setShown] = useState<string | null>(null);
  useEffect(() => {
    setShown(null);
    if (!address) return;
    let round = 0;
    let isWanted = true;
    let isDue = false;
    const load = () => {
      isDue = document.hidden && round > 0;
      if (isDue) return;
      const next = new Image();
      next.onload = () => isWanted && setShown(next.src);
      next.src = round++ ? `${address}&round=${round}` : address;
    };
    const lookAgain = () => isDue && load();
    document.addEventListener('visibilitychange', lookAgain);
    load();
    const timer =
      interval > 0 ? setInterval(load, Math.min(Math.max(interval, shortest), longest) * 1000) : undefined;
    return () => {
      isWanted = false;
      clearInterval(timer);
      document.removeEventListener('visibilitychange', lookAgain);
    };
  }, [address, interval]);
  return shown;
}
