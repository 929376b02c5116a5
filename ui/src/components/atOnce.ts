// In place of a part of React Aria, see `vite.config.ts`. On a computer with a touch screen, or after a window has shrunk,
// it lets dialogs and lists wait unseen for a keyboard on the screen, by means that our oldest browser does not have.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
