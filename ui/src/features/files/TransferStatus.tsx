import { ArrowDownUp, Check, TriangleAlert } from 'lucide-react';
import { useEffect, useReducer } from 'react';
import { Button, Dialog, DialogTrigger, Popover } from 'react-aria-components';
import { useStore } from '../../stores/store';
import { percent, t } from '../../texts';
import { formatBytes } from '../../components/words';
import { summary, transfers } from '../../stores/transfers';
import { TransferList, useNow } from './TransferList';

const toldFor = 60_000; // milliseconds for which the status bar shows "done" after the last transfer

function usePassed(moment: number): boolean {
  const [, draw] = useReducer((times: number) => times + 1, 0);
  useEffect(() => {
    const wait = moment - Date.now();
    if (wait <= 0 || wait === Infinity) return;
    const timer = setTimeout(draw, wait + 10);
    return () => clearTimeout(timer);
  }, [moment]);
  return Date.now() >= moment;
}

// The progress of all transfers together, in the status bar. A click opens the list of transfers.
export function TransferStatus() {
  const list = useStore(transfers.list);
  const isBusy = list.some(({ ended }) => ended === 0);
  const now = useNow(isBusy);
  const { share, speed, failures } = summary(list, transfers.passed, now);
  const lastEnd = Math.max(0, ...list.map(({ ended }) => ended));
  const isOldNews = usePassed(isBusy || failures > 0 ? Infinity : lastEnd + toldFor);
  if (list.length === 0 || isOldNews) return null;
  const Icon = isBusy ? ArrowDownUp : failures > 0 ? TriangleAlert : Check;
  const text = isBusy
    ? [percent(share * 100), speed > 0 && formatBytes(speed, true)].filter(Boolean).join(' · ')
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
