import type { Subject } from '../../backend/permissions';
import { openDialog } from '../../stores/dialogs';
import { type PowerOf, powerOf } from '../../stores/rights';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';
import { databaseIdOf, personOf } from './peopleSearch';
import type { Change, Entry } from './values';

// Who takes from himself the power to change permissions cannot take that back.

const toChange = 'i_permission_modify_power';
const powers = [toChange, 'b_permission_modify_power_ignore'];

// -1 stands for as much as one likes.
const worth = ({ value = 0 }: Entry): number => (value === -1 ? Infinity : value);

export function isOwnLoss(
  { holder: { subject }, permission, before, after }: Change,
  isOwn: boolean, // what the holder has counts for the user
  powerOf: PowerOf,
): boolean {
  if (after.granted !== before.granted && (after.granted ?? 0) > powerOf(toChange)) return true;
  const now = powerOf(permission);
  if (!isOwn || !powers.includes(permission) || now <= 0) return false;
  const gives = worth(before) >= now;
  const isLess = worth(after) < now;
  // Of several server groups the highest value counts, until one is negated. All others overrule what is below them.
  const overrules = after.value !== undefined && (after.negated || subject.kind !== 'server-group');
  return isLess && (gives || overrules);
}

async function isOwnHolder(server: Server, subject: Subject): Promise<boolean> {
  const self = server.tree.self.get();
  if (!self) return false;
  if (subject.kind === 'server-group') return self.meta.serverGroups.includes(String(subject.groupId));
  // The user may be in any channel next, and in its groups.
  if (!('clientDatabaseId' in subject)) return true;
  return (await databaseIdOf(server, personOf(self))) === subject.clientDatabaseId;
}

// Asks before such a change.
export function mayChange(server: Server, changes: Change[]): true | Promise<boolean> {
  const power: PowerOf = (name) => powerOf(server.id, name);
  const isLoss = (isOwn: boolean) => changes.some((change) => isOwnLoss(change, isOwn, power));
  const [first] = changes;
  if (!first || !isLoss(true)) return true;
  return isOwnHolder(server, first.holder.subject).then((isOwn) => !isLoss(isOwn) || askLoss());
}

function askLoss(): Promise<boolean> {
  return new Promise((answer) =>
    openDialog({
      title: t('permissions.ownLossTitle'),
      text: t('permissions.ownLossText'),
      isUnasked: true, // the Enter that ends the number must not answer it, too
      dismissed: () => answer(false),
      buttons: [
        { label: t('common.cancel'), run: () => answer(false) },
        { label: t('permissions.ownLossConfirm'), kind: 'danger', run: () => answer(true) },
      ],
    }),
  );
}
