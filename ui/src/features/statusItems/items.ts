import { onEvent, quietly, request } from '../../backend/backend';
import { showMenu } from '../../actions/systemMenu';
import { run } from '../../stores/dialogs';
import { Store } from '../../stores/store';
import { t } from '../../texts';
import type { StatusItems } from './channels';

// Which items the status bar shows. Null until the backend has answered.
export const statusItems = new Store<StatusItems | null>(null);

export function startStatusItems(): void {
  onEvent('app:on-status-bar-display-preferences-changed', statusItems.set.bind(statusItems));
  quietly(
    request('app:get-status-bar-display-preferences').then(
      (now) => statusItems.get() ?? statusItems.set(now),
    ),
  );
}

const order = ['nickname', 'identity', 'serverAddress', 'ping', 'connectionQuality'] as const;

// Opens a menu above the status bar, where the user chooses its items.
export function chooseItems(): void {
  const entries = order.map((item) => {
    const checked = statusItems.get()?.[item] === true;
    return {
      label: t(`statusBar.${item}`),
      checked,
      run: () => run(request('app:patch-status-bar-display-preferences', { [item]: !checked })),
    };
  });
  run(showMenu(entries, { x: 16, y: window.innerHeight - 28 }));
}

export type Quality = 'good' | 'fair' | 'poor';

// How good a connection is for a conversation. Lost packets disturb more than a delay, because words are
// missing.
export function qualityOf(pingMs: number, lossPercent: number): Quality {
  if (pingMs > 300 || lossPercent > 5) return 'poor';
  return pingMs > 120 || lossPercent > 1 ? 'fair' : 'good';
}
