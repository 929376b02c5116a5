import { announce } from '../../stores/dialogs';
import type { Transfer } from '../../stores/transfers';
import { t } from '../../texts';

export const endText = ({ name, status }: Transfer): string =>
  t(status === 'finished' ? 'transfers.arrived' : 'transfers.lost', { name });

// To screen readers, in the window that the user has before him: each of them follows the transfers.
export function announceEnd(transfer: Transfer): void {
  if (document.hasFocus()) announce([endText(transfer), transfer.error].filter(Boolean).join(': '));
}
