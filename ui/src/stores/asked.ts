let inputCount = 0;
export const startAsked = (): void => window.addEventListener('beforeinput', () => void ++inputCount, true);

// Call this when a click or a key starts a request. The returned function tells whether the result may take
// the focus: this window must still have it, and the user must not have typed since.
export function trackWaiting(): () => boolean {
  const before = inputCount;
  return () => inputCount === before && document.hasFocus();
}
