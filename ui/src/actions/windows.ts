import { request } from '../backend/backend';
import { run } from '../stores/dialogs';

// The window whose route is `dialog/` and this name.
export const openDialogWindow = (view: string, params?: Record<string, string | number | boolean>): void =>
  run(request('app:open-dialog-window', { view, params }));
