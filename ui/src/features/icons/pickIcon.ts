import { onEvent, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';

let picks = 0;
let forget = () => {}; // cancels the previous request: there is only one window with icons

// Opens the window for choosing an icon, and calls `take` with the chosen icon. The choice applies to the
// group, person or channel for which the window was opened, even if the page shows another one by then.
export function pickIcon(connectionId: string, iconId: number, take: (picked: number) => void): void {
  const source = `${window.kq.label} ${++picks}`;
  forget();
  forget = onEvent('icons:on-picked', (picked) => {
    if (picked.source !== source) return;
    forget();
    take(picked.iconId);
  });
  run(request('app:open-icon-viewer-window', { connectionId, select: true, iconId, source }));
}
