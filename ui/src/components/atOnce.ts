// Shows new dialogs and lists of React Aria at once. `vite.config.ts` puts this function in the place of
// React Aria's own one, which waits for an on-screen keyboard first. That one waits on computers with a touch
// screen, and after a window has shrunk. It also needs browser functions that are missing in the oldest
// browser that we support.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
