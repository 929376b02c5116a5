const reasons = new Set<object>();

// Until the function is called that this returns, the page is asked when the desktop wants to close its window.
export function holdWindow(): () => void {
  const reason = {};
  reasons.add(reason);
  if (reasons.size === 1) window.kq.holdWindow(true);
  return () => {
    if (reasons.delete(reason) && reasons.size === 0) window.kq.holdWindow(false);
  };
}
