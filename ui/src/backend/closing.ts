import { send } from './backend';

// Contains an entry for everything that would be lost if the window closed now, such as unsaved input or
// running work. As long as there are entries, the page decides whether its window closes, and the program
// asks the user before it quits.
const reasons = new Set<object>();
let close: (() => void) | null = null;
const tell = () => window.kq.closeBy(reasons.size > 0 ? close : null);
function tellReasons(): void {
  tell();
  send('app:hold-quit', { on: reasons.size > 0 });
}

// Prevents the desktop from closing the window at once. The page first waits for its work or asks the user.
// This lasts until the returned function is called.
export function holdWindow(): () => void {
  const reason = {};
  reasons.add(reason);
  if (reasons.size === 1) tellReasons();
  return () => {
    if (reasons.delete(reason) && reasons.size === 0) tellReasons();
  };
}

// Sets the function that asks the user when the desktop wants to close the window and something would be
// lost.
export function closeHeldBy(asking: () => void): () => void {
  close = asking;
  tell();
  return () => {
    close = null;
    tell();
  };
}
