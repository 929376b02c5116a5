// Replaces a part of React Aria, see `vite.config.ts`. On a computer with a touch screen, or after a window
// has shrunk, that part keeps dialogs and lists hidden while it waits for an on-screen keyboard, with
// functions that our oldest browser does not have.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
