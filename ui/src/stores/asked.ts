let written = 0;
export const startAsked = (): void => window.addEventListener('beforeinput', () => void ++written, true);

// Called with the press that begins something. Once that is there, the function tells whether the user still waits for
// it: the window has the focus, and he has written nothing since. Else it must leave him the keyboard.
export function atPress(): () => boolean {
  const before = written;
  return () => written === before && document.hasFocus();
}
