import { dialogs } from '../../stores/dialogs';

// In full screen, only visible elements can get the focus. Afterwards the focus returns to the element that
// had it before.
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
  // When a dialog opens, full screen ends, because the dialog would be invisible. The user's next key might
  // answer it.
  dialogs.subscribe(() => {
    if (document.fullscreenElement && dialogs.get().length > 0) void document.exitFullscreen();
  });
}
