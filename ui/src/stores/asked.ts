let inputCount = 0;
export const startAsked = (): void => window.addEventListener('beforeinput', () => void ++inputCount, true);

// Call this when the user starts a request with a click or a key. When the answer arrives, call the returned
// function: it tells whether the answer may move the focus. That is allowed if the user has not typed since,
// and if this window has the focus.
export function trackWaiting(): () => boolean {
  const before = inputCount;
  return () => inputCount === before && document.hasFocus();
}
