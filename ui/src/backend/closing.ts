// What there is to lose when the desktop closes the window, by a key or in its panel. While there is something it
// leaves that to the page.
const reasons = new Set<object>();
let close: (() => void) | null = null;
const tell = () => window.kq.closeBy(reasons.size > 0 ? close : null);

// Until the function is called that this returns.
export function holdWindow(): () => void {
  const reason = {};
  reasons.add(reason);
  if (reasons.size === 1) tell();
  return () => {
    if (reasons.delete(reason) && reasons.size === 0) tell();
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
