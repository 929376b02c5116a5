import { Maximize2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { request } from '../../backend/backend';
import { DataTable } from '../../components/DataTable';
import type { Column } from '../../components/tableRows';
import { openDialog } from '../../stores/dialogs';
import { formatDate, t } from '../../texts';
import { useMay } from '../../stores/rights';
import type { ToolProps } from './tool';
import { type LogLine, readLogLines } from './serverLog';
import { useList } from './useList';

const pageSize = 500;

export function ServerLog({ server }: ToolProps) {
  const [pages, setPages] = useState(1);
  const [hasMore, setMore] = useState(false);
  const [instance, setInstance] = useState(false); // whether the log includes the other virtual servers
  const mayReadAll = useMay(server.id)('b_serverinstance_log_view');
  const { rows, failure, reload } = useList(
    server,
    async (of) => {
      let lines: string[] = [];
      let beginPosition: number | undefined;
      let isFull = true;
      for (let page = 0; page < pages && isFull; page++) {
        const found = await request('connection:view-server-log', {
          ...of,
          lines: pageSize,
          instance,
          beginPosition,
        });
        // Some servers ignore `beginPosition` and send the same lines again. Then the log has no more pages.
        isFull = found.lines.length > 0 && found.lastPosition > 0 && found.lastPosition !== beginPosition;
        beginPosition = found.lastPosition;
        lines = lines.concat(found.lines); // `push(...found.lines)` would fail for very many lines
        isFull &&= found.lines.length >= pageSize;
      }
      setMore(isFull);
      return readLogLines(lines).sort((a, b) => b.at - a.at);
    },
    `${pages} ${instance}`,
  );
  const columns = useMemo<Column<LogLine>[]>(
    () => [
      {
        title: t('ban.when'),
        width: '150px',
        text: ({ at }) => (at ? formatDate(at, 'second') : ''),
        order: ({ at }) => at,
        look: () => 'muted',
      },
      {
        title: t('serverLog.what'),
        width: '1fr',
        text: ({ text }) => text,
        look: ({ level }) => (level === 'ERROR' ? 'danger' : ''),
      },
    ],
    [],
  );
  const show = ({ at, text }: LogLine) =>
    openDialog({
      title: at ? formatDate(at, 'everything') : t('adminTools.serverLog'),
      text,
      buttons: [{ label: t('common.close'), kind: 'primary' }],
    });
  return (
    <>
      {mayReadAll && (
        <label className="check">
          <input type="checkbox" checked={instance} onChange={({ target }) => setInstance(target.checked)} />
          {t('serverLog.instance')}
        </label>
      )}
      <DataTable
        label={t('adminTools.serverLog')}
        rows={rows}
        failure={failure}
        reload={() => void reload()}
        idOf={({ id }) => String(id)}
        columns={columns}
        actions={[
          {
            label: t('serverLog.whole'),
            Icon: Maximize2,
            takes: 'one',
            isMain: true,
            run: ([line]) => line && show(line),
          },
        ]}
        empty={t('serverLog.empty')}
        more={hasMore ? { label: t('admin.older'), run: () => setPages(pages + 1) } : undefined}
      />
    </>
  );
}
