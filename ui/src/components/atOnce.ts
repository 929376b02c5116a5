// Replaces a function of React Aria, see `vite.config.ts`. The original function keeps new dialogs and lists
// hidden while it waits for an on-screen keyboard. It does so on computers with a touch screen, and after a
// window has shrunk. It also needs browser functions that are missing in the oldest browser that we support.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
