// Replaces a part of React Aria, see `vite.config.ts`. The original part waits for an on-screen keyboard on
// computers with a touch screen, and after a window has shrunk. It keeps dialogs and lists hidden while it
// waits. It also needs functions that our oldest browser does not have.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
