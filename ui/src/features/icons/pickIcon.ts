import { onEvent, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';

let picks = 0;
let forget = () => {}; // there is one window with icons, so only the last question is open

// An icon is picked in a window of its own. It is for whoever was shown when that opened, whatever stands here by then.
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
