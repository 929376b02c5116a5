let inputCount = 0;
export const startAsked = (): void => window.addEventListener('beforeinput', () => void ++inputCount, true);

// Call this when the user clicks or presses a key to start something. Once the result is there, the returned
// function tells whether the user still waits for it: the window has the focus, and they have typed nothing
// since. If not, the result must not take the keyboard focus.
export function trackWaiting(): () => boolean {
  const before = inputCount;
  return () => inputCount === before && document.hasFocus();
}
