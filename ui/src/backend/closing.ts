import { send } from './backend';

// Reasons why the user would lose something if the window closed. While there are any, the page decides what
// happens when the desktop closes the window (by a key or in its panel), and the program does not end without
// asking the user.
const reasons = new Set<object>();
let close: (() => void) | null = null;
const tell = () => window.kq.closeBy(reasons.size > 0 ? close : null);
function tellReasons(): void {
  tell();
  send('app:hold-quit', { on: reasons.size > 0 });
}

// Keeps the window from closing unasked, until the returned function is called.
export function holdWindow(): () => void {
  const reason = {};
  reasons.add(reason);
  if (reasons.size === 1) tellReasons();
  return () => {
    if (reasons.delete(reason) && reasons.size === 0) tellReasons();
  };
}

// Sets what happens when the desktop closes a window that is held: `asking` asks the user.
export function closeHeldBy(asking: () => void): () => void {
  close = asking;
  tell();
  return () => {
    close = null;
    tell();
  };
}
