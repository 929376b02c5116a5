import { openDialog } from '../../stores/dialogs';
import { t } from '../../texts';

// Asks before what may be impossible to take back. False: the user would rather not.
export const askAnyway = (
  title: string,
  text: string,
  confirm = t('permissions.ownLossConfirm'),
): Promise<boolean> =>
  new Promise((answer) =>
    openDialog({
      title,
      text,
      followsKey: true, // the Enter that ends the number must not answer it, too
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: confirm, kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
