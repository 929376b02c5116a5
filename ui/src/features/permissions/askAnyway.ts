import { openDialog } from '../../stores/dialogs';
import { t } from '../../texts';

// Asks before something that the user may be unable to undo. False = the user cancelled.
export const askAnyway = (
  title: string,
  text: string,
  confirm = t('permissions.ownLossConfirm'),
): Promise<boolean> =>
  new Promise((answer) =>
    openDialog({
      title,
      text,
      followsKey: true, // the Enter that ends the number must not answer this question, too
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: confirm, kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
