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
      followsKey: true, // the user may still be holding Enter from the number field
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: confirm, kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
