import { plainValue } from '../../components/useEditing';
import { openDialog } from '../../stores/dialogs';
import { t } from '../../texts';
import { isSwitch, permissionTitle } from './catalog';
import type { Conflict } from './values';

const labels = {
  negated: 'permissions.negated',
  skip: 'permissions.skip',
  granted: 'permissions.grant',
} as const;

function lineOf({ permission, field, theirs, mine }: Conflict): string {
  const title = permissionTitle(permission);
  const isYesNo = field === 'value' && isSwitch(permission);
  const word = (value: Conflict['mine']) => plainValue(isYesNo && value !== undefined ? value !== 0 : value);
  return t('form.conflict', {
    field: field === 'value' ? title : `${title}, ${t(labels[field])}`,
    now: word(theirs),
    yours: word(mine),
  });
}

// Asks before the user overwrites what somebody else has changed in the meantime.
export function confirmOverwrite(name: string, conflicts: Conflict[]): Promise<boolean> {
  return new Promise((answer) =>
    openDialog({
      title: name,
      text: [t('form.changedMeanwhile'), ...conflicts.map(lineOf)].join('\n'),
      // the user may still be holding the Enter key with which they have saved a number, and this key must
      // not press a button of the dialog
      followsKey: true,
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('common.save'), kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
}
