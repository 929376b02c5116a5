// This function replaces one of React Aria, see `vite.config.ts`. The original delays new dialogs and lists,
// because it waits for an on-screen keyboard: on computers with a touch screen, and after a window has
// shrunk. It also needs browser functions that are missing in the oldest browser that we support. This
// function does not wait.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
