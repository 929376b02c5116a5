import { dialogs } from '../../stores/dialogs';

// While an element fills the screen, the Tab key must not reach the invisible elements behind it. When full
// screen ends, the element that had the focus before gets it back.
export function trapFocusInFullScreen(): void {
  let before: HTMLElement | null = null;
  let behind: HTMLElement[] = [];
  document.addEventListener('fullscreenchange', () => {
    for (const element of behind) element.inert = false;
    behind = [];
    const shown = document.fullscreenElement;
    if (!shown && dialogs.get().length === 0) before?.focus();
    before = shown && (document.activeElement as HTMLElement);
    for (let each = shown; each && each !== document.body; each = each.parentElement)
      for (const beside of each.parentElement!.children)
        if (beside !== each && beside instanceof HTMLElement && !beside.inert) behind.push(beside);
    for (const element of behind) element.inert = true;
  });
  // When a dialog opens, full screen ends. Otherwise the dialog would be invisible, and the user might answer
  // it by accident with the next key.
  dialogs.subscribe(() => {
    if (document.fullscreenElement && dialogs.get().length > 0) void document.exitFullscreen();
  });
}
