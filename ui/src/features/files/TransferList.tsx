import './files.css';
import { ArrowDown, ArrowUp, Check, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { percent, t } from '../../texts';
import { formatBytes } from '../../components/words';
import { type Amounts, pace, type Transfer, transfers } from '../../stores/transfers';

const ranks = { running: 0, waiting: 1, error: 2, finished: 3 };

// The progress of each upload and download. Renders nothing if there are none.
export function TransferList() {
  const list = useStore(transfers.list);
  const isRunning = list.some(({ status }) => status === 'running');
  const now = useNow(isRunning);
  if (list.length === 0) return null;
  const rows = [...list].sort((a, b) => ranks[a.status] - ranks[b.status]);
  return (
    <section className="transfers file-browser-transfers" aria-label={t('transfers.label')}>
      <header>
        <h2>{t('transfers.label')}</h2>
        {list.some(({ ended }) => ended > 0) && (
          <button className="link-btn" onClick={() => transfers.clear()}>
            {t('transfers.clear')}
          </button>
        )}
      </header>
      <ul tabIndex={0}>
        {rows.map((transfer) => (
          <TransferRow key={transfer.key} transfer={transfer} now={now} />
        ))}
      </ul>
    </section>
  );
}

function TransferRow({ transfer, now }: { transfer: Transfer; now: number }) {
  const { key, direction, name, status, error, done, total } = transfer;
  const Icon = direction === 'upload' ? ArrowUp : ArrowDown;
  return (
    <li className={status}>
      <Icon size={15} role="img" aria-label={t(direction === 'upload' ? 'transfers.up' : 'transfers.down')} />
      <span className="transfer-name" title={name} dir="auto">
        {name}
      </span>
      {status === 'running' && (
        <progress max={Math.max(1, total)} value={done} aria-label={name}>
          {percent(Math.round((done / Math.max(1, total)) * 100))}
        </progress>
      )}
      <span className={status === 'error' ? 'failure' : 'hint'}>
        {status === 'error'
          ? error
          : status === 'waiting'
            ? t('transfers.waiting')
            : status === 'finished'
              ? formatBytes(total)
              : progressText(transfer, now)}
      </span>
      {status === 'finished' && <Check size={15} aria-hidden />}
      {(status === 'running' || (status === 'waiting' && !key.startsWith('own'))) && (
        <button
          className="icon-btn"
          title={t('transfers.stop')}
          aria-label={t('transfers.stopOf', { name })}
          onClick={() => run(request('connection:stop-file-transfer', { id: Number(key) }))}
        >
          <X size={13} />
        </button>
      )}
    </li>
  );
}

export function progressText(transfer: Amounts, now: number): string {
  const known = pace(transfer, now);
  const parts = [t('transfers.of', { done: formatBytes(transfer.done), total: formatBytes(transfer.total) })];
  if (known) parts.push(formatBytes(known.speed, true), timeLeft(known.left));
  return parts.join(' · ');
}

export function timeLeft(seconds: number): string {
  if (seconds < 60) return t('transfers.seconds', { count: Math.max(1, Math.ceil(seconds)) });
  if (seconds < 3600) return t('transfers.minutes', { count: Math.ceil(seconds / 60) });
  return t('transfers.hours', { count: Math.ceil(seconds / 3600) });
}

// Returns the current time. It is updated each second while `isWanted` is true.
export function useNow(isWanted: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isWanted) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isWanted]);
  return now;
}
