import { dialogs } from '../../stores/dialogs';

// While an element fills the screen, the focus stays in it, since the page behind is out of sight. Afterwards
// the focus returns to where it was.
export function keepKeysInFullScreen(): void {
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
  // A dialog ends the full screen: otherwise the user's next key would answer a question that they cannot
  // see.
  dialogs.subscribe(() => {
    if (document.fullscreenElement && dialogs.get().length > 0) void document.exitFullscreen();
  });
}
