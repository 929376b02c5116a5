import { request } from '../../backend/backend';
import { WindowFrame } from '../../components/WindowFrame';
import { t } from '../../texts';
import type { WindowProps } from '../feature';
import { AllFigures, counterRows, Curves, FactList, Row, TrafficTable, useFigures } from './Connection';
import { formatBytes, knownOrEmpty, shortVersion, uptime } from '../../components/words';

export default function ServerConnectionWindow({ params }: WindowProps) {
  const connectionId = params.get('connectionId') ?? undefined;
  const { figures, failure, samples } = useFigures(
    () => request('connection:get-server-connection-info', { connectionId }),
    1000,
    ({ pingMs, packetLossPercent }) => ({ ping: pingMs, loss: packetLossPercent }),
  );
  return (
    <WindowFrame title={t('window.serverConnectionInfo')}>
      {failure}
      {figures && (
        <AllFigures>
          <Curves {...samples} />
          <TrafficTable head={[t('connInfo.received'), t('connInfo.sent')]}>
            {counterRows(figures)}
            <Row
              label={t('connInfo.files')}
              values={[
                formatBytes(figures.filetransferBytesReceived),
                formatBytes(figures.filetransferBytesSent),
              ]}
            />
          </TrafficTable>
          <FactList
            facts={[
              [t('connInfo.server'), figures.name],
              [t('info.address'), figures.address],
              [t('info.online'), uptime(figures.uptime)],
              [
                t('info.version'),
                [shortVersion(figures.version), knownOrEmpty(figures.platform)].filter(Boolean).join(' · '),
              ],
              ...(figures.license === 'none' ? [] : [[t('connInfo.license'), figures.license] as const]),
            ]}
          />
        </AllFigures>
      )}
    </WindowFrame>
  );
}
