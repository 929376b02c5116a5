let inputCount = 0;
export const startAsked = (): void => window.addEventListener('beforeinput', () => void ++inputCount, true);

// Call this when a click or a key starts a request, and call the returned function when the answer arrives.
// It returns true if the answer may move the focus: the user has not typed since, and this window has the
// focus.
export function trackWaiting(): () => boolean {
  const before = inputCount;
  return () => inputCount === before && document.hasFocus();
}
