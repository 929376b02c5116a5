import { announce } from '../../stores/dialogs';
import type { Transfer } from '../../stores/transfers';
import { t } from '../../texts';

export const endText = ({ name, status }: Transfer): string =>
  t(status === 'finished' ? 'transfers.arrived' : 'transfers.lost', { name });

// Tells screen readers that a transfer has ended. Every window follows the transfers, so only the one with
// the focus says it.
export function announceEnd(transfer: Transfer): void {
  if (document.hasFocus()) announce([endText(transfer), transfer.error].filter(Boolean).join(': '));
}
