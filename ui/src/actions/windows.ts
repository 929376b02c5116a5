import { request } from '../backend/backend';
import { run } from '../stores/dialogs';

// Opens the window with the route `dialog/`, followed by `view`.
export const openDialogWindow = (view: string, params?: Record<string, string | number | boolean>): void =>
  run(request('app:open-dialog-window', { view, params }));
