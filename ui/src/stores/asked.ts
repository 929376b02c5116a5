let inputCount = 0;
export const startAsked = (): void => window.addEventListener('beforeinput', () => void ++inputCount, true);

// Tells whether the answer to a request may move the focus. Call this function when a click or a key starts
// the request, and call the returned function when the answer arrives. It returns false if the user has typed
// in the meantime, or if this window does not have the focus.
export function trackWaiting(): () => boolean {
  const before = inputCount;
  return () => inputCount === before && document.hasFocus();
}
