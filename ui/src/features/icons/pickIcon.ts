import { onEvent, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';

let picks = 0;
let forget = () => {}; // there is only one window with icons, so only the latest request is open

// Opens the window where the user chooses an icon. The icon is for the group, person or channel that was
// shown then, even if the page shows another one by the time of the choice.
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
