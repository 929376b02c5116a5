// Before React Aria shows a new dialog or list, it waits for an on-screen keyboard: on computers with a touch
// screen, and after a window has shrunk. It also needs browser functions for this that are missing in the
// oldest browser that we support. So `vite.config.ts` replaces React Aria's function by this one, which does
// not wait.
export function runAfterKeyboard(show: (isOpen: boolean) => void): () => void {
  show(false);
  return () => {};
}
