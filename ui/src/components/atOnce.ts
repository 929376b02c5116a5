// Replaces the function of the same name in React Aria, see `vite.config.ts`. The original waits for an
// on-screen keyboard before it shows a dialog or a list. This delays them on computers with a touch screen,
// and after a window has shrunk. The original also needs browser functions that are missing in the oldest
// browser that we support.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
