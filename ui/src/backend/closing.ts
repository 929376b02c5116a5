import { send } from './backend';

// Each reason is something that would be lost with this window, such as unsaved input or running work. While
// there are any, the page decides whether the window closes, and the program does not end without asking the
// user.
const reasons = new Set<object>();
let close: (() => void) | null = null;
const tell = () => window.kq.closeBy(reasons.size > 0 ? close : null);
function tellReasons(): void {
  tell();
  send('app:hold-quit', { on: reasons.size > 0 });
}

// From now on the window closes only after the page has waited for its work or asked the user, until the
// returned function is called.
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
