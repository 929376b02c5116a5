import './reports.css';
import { FolderOpen, RefreshCw } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Failure } from '../../components/Failure';
import { useWork } from '../../components/useWork';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import { formatDate, t } from '../../texts';
import type { LogFileInfo } from './channels';

export default function ClientLogWindow() {
  const [files, setFiles] = useState<LogFileInfo[] | null>(null);
  const [chosen, setChosen] = useState('');
  const [log, setLog] = useState<{ text: string; truncated: boolean } | null>(null);
  const { error, work } = useWork();
  const end = useRef<HTMLPreElement>(null);

  // Loads a log file. If it no longer exists, the newest one is loaded instead.
  const read = (wanted: string) =>
    void work(async () => {
      const found = await request('app:list-client-logs');
      const file = found.files.find(({ name }) => name === wanted) ?? found.files[0];
      setFiles(found.files);
      setChosen(file?.name ?? '');
      setLog(file ? await request('app:read-client-log', { name: file.name }) : null);
    });
  useEffect(() => read(''), []);
  // The latest lines are at the end, so the log is scrolled there.
  useEffect(() => end.current?.scrollTo(0, end.current.scrollHeight), [log]);

  return (
    <WindowFrame title={t('window.clientLog')} className="client-log">
      <div className="client-log-head">
        {files && files.length > 0 && (
          <Choice
            label={t('clientLog.file')}
            value={chosen}
            options={files.map(({ name, modified, current }) => ({
              value: name,
              label: current ? t('clientLog.current') : formatDate(modified, 'second'),
            }))}
            onChange={read}
          />
        )}
        <button className="kq-btn" onClick={() => read(chosen)}>
          <RefreshCw size={14} /> {t('table.reload')}
        </button>
        <button className="kq-btn" onClick={() => run(request('app:open-logs-folder'))}>
          <FolderOpen size={14} /> {t('clientLog.folder')}
        </button>
      </div>
      <Failure text={error} />
      {files?.length === 0 && <p className="hint">{t('clientLog.none')}</p>}
      {log?.truncated && <p className="hint">{t('clientLog.truncated')}</p>}
      {log && (
        <pre ref={end} dir="ltr" className="log-text" tabIndex={0} aria-label={t('window.clientLog')}>
          {log.text}
        </pre>
      )}
    </WindowFrame>
  );
}
