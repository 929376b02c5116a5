import { request } from '../backend/backend';
import { openDialog } from '../stores/dialogs';
import { connections, serverById } from '../stores/servers';
import { t } from '../texts';
import { tellLosses } from './messages';

// What would be lost with a server, or with all of them: a sentence for each.
export async function losses(connectionId?: string): Promise<string[]> {
  // What was written a moment ago counts, too. Only the main window has conversations.
  if (window.kq.label === 'main') connections.get().list.forEach(({ id }) => tellLosses(serverById(id)!));
  const { unread, hasDraft, files } = await request('connection:get-losses', { connectionId });
  return [
    ...(unread > 0 ? [t('quit.unread', { count: unread })] : []),
    ...(hasDraft ? [t('quit.draft')] : []),
    ...(files > 0 ? [t('quit.files', { count: files })] : []),
  ];
}

let isAsking = () => false;

// Nobody leaves a server, or all, before he knows what he would lose. `asksAnyway`: also when that is nothing.
export async function mayLeave(server?: { id: string; label: string }, asksAnyway = false): Promise<boolean> {
  const lost = await losses(server?.id);
  if (lost.length === 0 && !asksAnyway) return true;
  if (isAsking()) return false;
  return new Promise((answer) => {
    isAsking = openDialog({
      title: server ? t('leave.title', { name: server.label }) : t('leave.titleAll'),
      text: lost.join(' '),
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('menu.disconnect'), kind: 'danger', run: () => answer(true) },
      ],
    });
  });
}
