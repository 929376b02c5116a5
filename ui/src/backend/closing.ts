import { send } from './backend';

// What there is to lose when the desktop closes the window, by a key or in its panel. While there is something it
// leaves that to the page, and the program does not end unasked.
const reasons = new Set<object>();
let close: (() => void) | null = null;
const tell = () => window.kq.closeBy(reasons.size > 0 ? close : null);
function tellReasons(): void {
  tell();
  send('app:hold-quit', { on: reasons.size > 0 });
}

// Until the function is called that this returns.
export function holdWindow(): () => void {
  const reason = {};
  reasons.add(reason);
  if (reasons.size === 1) tellReasons();
  return () => {
    if (reasons.delete(reason) && reasons.size === 0) tellReasons();
  };
}

// How the page then closes its window.
export function closeHeldBy(asking: () => void): () => void {
  close = asking;
  tell();
  return () => {
    close = null;
    tell();
  };
}
