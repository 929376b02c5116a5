import { dialogs } from '../../stores/dialogs';

// What fills the screen keeps the keys: the page behind it is out of sight. Afterwards they go on from where they were.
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
  // Nobody would see the question that his next key answers.
  dialogs.subscribe(() => {
    if (document.fullscreenElement && dialogs.get().length > 0) void document.exitFullscreen();
  });
}
