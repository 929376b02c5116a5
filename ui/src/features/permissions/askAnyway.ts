import { openDialog } from '../../stores/dialogs';
import { t } from '../../texts';

// Asks the user to confirm a change that they may be unable to undo. Resolves to false if they cancel.
export const askAnyway = (
  title: string,
  text: string,
  confirm = t('permissions.ownLossConfirm'),
): Promise<boolean> =>
  new Promise((answer) =>
    openDialog({
      title,
      text,
      // the user may still be holding the Enter key with which they have saved a number, and this key must
      // not press a button of the dialog
      followsKey: true,
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: confirm, kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
