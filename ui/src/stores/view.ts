import { onEvent, quietly, request } from '../backend/backend';
import type { ViewPreferences } from '../backend/app';
import { run } from './dialogs';
import { Store } from './store';

// Which parts of the main window are visible. The backend stores this.
export const view = new Store<ViewPreferences>({
  showToolbar: true,
  showServerTabs: true,
  showStatusBar: true,
  showMasterVolume: true,
  showHostBanner: true,
  showInfoPanel: true,
  showSeasonalEffects: true,
  channelTreePoppedOut: false,
});

let started = false;

export function startView(): void {
  if (started) return;
  started = true;
  // The stored value of `channelTreePoppedOut` may be from an earlier session. So it is replaced by the
  // present state: whether the channel tree is in its own window now.
  const treeIsOut = ({ open }: { open: boolean }) => view.change({ channelTreePoppedOut: open });
  onEvent('app:on-view-preferences-changed', (now) =>
    view.change({ ...now, channelTreePoppedOut: view.get().channelTreePoppedOut }),
  );
  onEvent('app:on-channel-tree-popout-changed', treeIsOut);
  quietly(
    request('app:get-view-preferences')
      .then((now) => now && view.change(now))
      .then(() => request('app:get-channel-tree-popout-state'))
      .then((state) => state && treeIsOut(state)),
  );
}

export function toggleView(part: keyof ViewPreferences): void {
  run(request('app:patch-view-preferences', { [part]: !view.get()[part] }));
}

export function popTreeOut(out: boolean): void {
  run(request(out ? 'app:open-channel-tree-window' : 'app:close-channel-tree-window'));
}
