import './connection.css';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Failure } from '../../components/Failure';
import { percent, t } from '../../texts';
import type { TrafficCounters } from '../../backend/info';
import { addSample, curve, mostSamples, poll } from '../../components/figures';
import { formatBytes, formatMilliseconds, formatWhole } from '../../components/words';

interface Sample {
  ping: number;
  loss: number;
}

// Loads the figures of a connection, such as ping and traffic, again and again while the window is visible.
export function useFigures<T>(ask: () => Promise<T>, pause: number, sampleOf: (figures: T) => Sample | null) {
  const [figures, setFigures] = useState<T | undefined>();
  const [failure, setFailure] = useState('');
  const samples = useRef({ ping: [] as number[], loss: [] as number[] });
  useEffect(
    () =>
      poll(
        ask,
        pause,
        (now) => {
          const sample = sampleOf(now);
          if (sample) {
            const { ping, loss } = samples.current;
            samples.current = { ping: addSample(ping, sample.ping), loss: addSample(loss, sample.loss) };
          }
          setFigures(now);
          setFailure('');
        },
        setFailure,
      ),
    [],
  );
  return { figures, failure: <Failure text={failure} />, samples: samples.current };
}

// Contains all figures of a connection. It can get the focus, so that users can scroll it with the keyboard.
export const AllFigures = ({ children }: { children: ReactNode }) => (
  <div className="all-figures" role="group" aria-label={t('info.connection')} tabIndex={0}>
    {children}
  </div>
);

interface CurvesProps {
  ping: number[];
  loss: number[];
  deviation?: number; // how much the ping varies, in milliseconds
}

export function Curves({ ping, loss, deviation = 0 }: CurvesProps) {
  const pingText = (time: number) =>
    deviation >= 0.5
      ? `${formatMilliseconds(time)} ± ${formatMilliseconds(deviation)}`
      : formatMilliseconds(time);
  return (
    <div className="curves">
      <Curve label={t('connInfo.ping')} text={pingText} samples={ping} least={50} />
      <Curve label={t('connInfo.loss')} text={percent} samples={loss} least={5} />
    </div>
  );
}

interface CurveProps {
  label: string;
  text: (value: number) => string;
  samples: number[];
  least: number;
}

function Curve({ label, text, samples, least }: CurveProps) {
  return (
    <div className="kq-card curve">
      <span className="hint">{label}</span>
      <strong>{text(samples.at(-1) ?? -1)}</strong>
      <svg viewBox={`0 0 ${mostSamples - 1} 1`} preserveAspectRatio="none" aria-hidden>
        <path d={curve(samples, least)} />
      </svg>
    </div>
  );
}

export const Row = ({ label, values }: { label: string; values: ReactNode[] }) => (
  <tr>
    <th scope="row">{label}</th>
    {values.map((value, i) => (
      <td key={i}>{value}</td>
    ))}
  </tr>
);

interface TrafficTableProps {
  children: ReactNode;
  head: string[];
}

export const TrafficTable = ({ head, children }: TrafficTableProps) => (
  <table className="figures">
    <thead>
      <tr>
        <td />
        {head.map((each) => (
          <th key={each} scope="col">
            {each}
          </th>
        ))}
      </tr>
    </thead>
    <tbody>{children}</tbody>
  </table>
);

export const counterRows = (now: TrafficCounters, parts?: ReactNode) => (
  <>
    <Row
      label={t('connInfo.lastSecond')}
      values={[
        formatBytes(now.bandwidthReceivedLastSecond, true),
        formatBytes(now.bandwidthSentLastSecond, true),
      ]}
    />
    <Row
      label={t('connInfo.lastMinute')}
      values={[
        formatBytes(now.bandwidthReceivedLastMinute, true),
        formatBytes(now.bandwidthSentLastMinute, true),
      ]}
    />
    <Row label={t('connInfo.bytes')} values={[formatBytes(now.bytesReceived), formatBytes(now.bytesSent)]} />
    {parts}
    <Row
      label={t('connInfo.packets')}
      values={[formatWhole(now.packetsReceived), formatWhole(now.packetsSent)]}
    />
  </>
);

export function FactList({ facts }: { facts: (readonly [string, string])[] }) {
  return (
    <dl className="connection-facts">
      {facts.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value || '–'}</dd>
        </div>
      ))}
    </dl>
  );
}
