import { ArrowDownUp, Check, TriangleAlert } from 'lucide-react';
import { Button, Dialog, DialogTrigger, Popover } from 'react-aria-components';
import { useStore } from '../../stores/store';
import { percent, t } from '../../texts';
import { bytes } from '../../components/words';
import { summary, transfers } from '../../stores/transfers';
import { TransferList, useSeconds } from './TransferList';

// In the status bar: how far all files together are. A click shows each.
export function TransferStatus() {
  const list = useStore(transfers.list);
  const isBusy = list.some(({ ended }) => ended === 0);
  const now = useSeconds(isBusy);
  if (list.length === 0) return null;
  const { share, speed, failures } = summary(list, now);
  const Icon = isBusy ? ArrowDownUp : failures > 0 ? TriangleAlert : Check;
  const text = isBusy
    ? [percent(share * 100), speed > 0 && bytes(speed, true)].filter(Boolean).join(' · ')
    : failures > 0
      ? t('transfers.failed', { count: failures })
      : t('transfers.done');
  return (
    <DialogTrigger>
      <Button
        className={
          !isBusy && failures > 0 ? 'status-button transfer-status failed' : 'status-button transfer-status'
        }
      >
        <Icon size={13} aria-hidden />
        <span className="transfer-status-name">{t('transfers.label')}: </span>
        {text}
      </Button>
      <Popover className="menu-popover transfer-popover" placement="top start">
        <Dialog aria-label={t('transfers.label')}>
          <TransferList />
        </Dialog>
      </Popover>
    </DialogTrigger>
  );
}
