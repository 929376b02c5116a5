import '../about/about.css';
import '../reports/reports.css';
import './updater.css';
import { useEffect, useRef, useState } from 'react';
import { errorText, onEvent, quietly, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Failure } from '../../components/Failure';
import { Setting } from '../../components/Setting';
import { WindowFrame } from '../../components/WindowFrame';
import { run } from '../../stores/dialogs';
import { formatDate, t, say } from '../../texts';
import { progressText } from '../files/TransferList';
import { addSample, type Amounts } from '../../stores/transfers';
import type { UpdateProgress, UpdateStatus } from './channels';

const channels = ['stable', 'beta'];
const channelName = (channel: string) =>
  channel === 'stable' ? t('updater.stable') : channel === 'beta' ? t('updater.beta') : channel;

// The news in the status bar also announce newer builds with the same version number. So this window offers
// such a build, too.
const withNewBuild = (status: UpdateStatus): UpdateStatus =>
  status.latestVersion === status.currentVersion && (status.latestTimestamp ?? 0) > status.currentTimestamp
    ? { ...status, phase: 'available' }
    : status;

export default function UpdaterWindow() {
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  const [log, setLog] = useState<string[]>([]);
  // Whether the user has started the installation in this window. It may also have been started in another
  // one.
  const [isOwn, setOwn] = useState(false);
  const [failure, setFailure] = useState('');
  const refresh = () => {
    setFailure('');
    run(request('updater:refresh'));
  };

  useEffect(() => {
    const ends = [
      // During an installation, this page requests the status again and again. Each time, the backend first
      // reports the phase "checking". The page ignores that and keeps showing the previous status.
      onEvent('updater:on-status', (now) =>
        setStatus((before) =>
          now.phase === 'checking' && before?.canUpdate === false ? before : withNewBuild(now),
        ),
      ),
      onEvent('updater:on-log', ({ message }) => setLog((lines) => [...lines, message])),
    ];
    refresh();
    return () => ends.forEach((end) => end());
  }, []);
  // True while another window installs an update, until the new version starts. This window gets no event
  // when the installation ends, so it requests the status every 5 s.
  const isOld = status?.canUpdate === false && !isOwn;
  const isInstalled =
    typeof status?.installation === 'object' && status.installation.key === 'updater.startAnew';
  const isUnderWay = isOld && !isInstalled;
  useEffect(() => {
    if (!isUnderWay) return;
    const timer = setInterval(() => quietly(request('updater:refresh')), 5000);
    return () => clearInterval(timer);
  }, [isUnderWay]);

  const isCancelled = useRef(false);
  const cancel = () => {
    isCancelled.current = true;
    run(request('updater:cancel'));
  };
  const install = () => {
    isCancelled.current = false;
    setFailure('');
    setLog([]);
    setOwn(true);
    request('updater:install')
      .then(() => setStatus((now) => now && { ...now, canUpdate: false }))
      .catch((error: unknown) => !isCancelled.current && setFailure(errorText(error)))
      .finally(() => setOwn(false));
  };
  const choose = (channel: string) => run(request('updater:set-channel', channel).then(refresh));

  if (!status) return <WindowFrame title={t('menu.help.checkUpdates')}>{null}</WindowFrame>;
  const { phase, channel, currentTimestamp, installation } = status;
  const stage = isOld && installation && say(installation);
  return (
    <WindowFrame title={t('menu.help.checkUpdates')} className="updater">
      <div className="about-head">
        <img src="./brand/logo-128.png" alt="" width={56} height={56} />
        <div>
          <h2>Talvori KQ {status.currentVersion}</h2>
          <p className="hint">{t('about.built', { date: formatDate(currentTimestamp, 'date') })}</p>
        </div>
      </div>
      <section className="kq-card">
        <div className="updater-offer" aria-live="polite">
          {stage ? <p>{stage}</p> : <Offer status={status} />}
        </div>
        {stage ? null : isOwn || isOld ? (
          <Progress cancel={cancel} />
        ) : (
          <>
            <Failure text={failure || say(installation ?? '')} />
            <div className="button-row">
              <button className="kq-btn" disabled={phase === 'checking'} onClick={refresh}>
                {t('updater.again')}
              </button>
              {phase === 'available' && (
                <button className="kq-btn kq-btn-primary" onClick={install}>
                  {t('updater.install')}
                </button>
              )}
            </div>
          </>
        )}
      </section>
      <section className="kq-card">
        <Setting title={t('updater.channel')} hint={t('updater.channelHint')}>
          <Choice
            label={t('updater.channel')}
            value={channel}
            options={[...new Set([...channels, channel])].map((value) => ({
              value,
              label: channelName(value),
            }))}
            onChange={choose}
          />
        </Setting>
      </section>
      {log.length > 0 && (
        <details>
          <summary>{t('updater.log')}</summary>
          <pre dir="ltr" className="log-text" tabIndex={0}>
            {log.join('\n')}
          </pre>
        </details>
      )}
    </WindowFrame>
  );
}

function Offer({ status: { phase, latestVersion, latestTimestamp, words } }: { status: UpdateStatus }) {
  if (phase === 'checking') return <p className="hint">{t('updater.checking')}</p>;
  if (phase === 'unavailable') return <Failure text={say(words ?? '')} />;
  if (phase === 'upToDate') return <p>{t(latestVersion ? 'updater.upToDate' : 'updater.none')}</p>;
  return (
    <>
      <h3>{t('updater.available', { version: latestVersion ?? '' })}</h3>
      {latestTimestamp && (
        <p className="hint">{t('about.built', { date: formatDate(latestTimestamp, 'date') })}</p>
      )}
      <p className="hint">{t('updater.leaves')}</p>
    </>
  );
}

function Progress({ cancel }: { cancel: () => void }) {
  const [isEnding, setEnding] = useState(false);
  const [{ message, progress }, setProgress] = useState<Partial<UpdateProgress>>({});
  const [download, setDownload] = useState<Amounts | null>(null);
  useEffect(
    () =>
      onEvent('updater:on-progress', (now) => {
        setProgress(now);
        const { received: done, total } = now;
        if (done && total)
          setDownload((before) => ({
            done,
            total,
            samples: addSample(before?.samples ?? [], Date.now(), done),
          }));
      }),
    [],
  );
  const isLoaded = download && download.done >= download.total;
  // The figures change many times a second, so screen readers do not read them out.
  const hasFigures = download && !isLoaded && message !== 'Install';
  return (
    <>
      <progress aria-label={t('updater.install')} value={isLoaded ? undefined : progress} />
      <p key={hasFigures ? 'figures' : 'stage'} role={hasFigures ? undefined : 'status'} className="hint">
        {message === 'Install'
          ? t('updater.started')
          : isLoaded
            ? t('updater.preparing')
            : download
              ? progressText(download, Date.now())
              : t('updater.loading')}
      </p>
      {!isLoaded && message !== 'Install' && (
        <div className="button-row">
          <button
            className="kq-btn"
            autoFocus
            disabled={isEnding}
            onClick={() => {
              setEnding(true);
              cancel();
            }}
          >
            {t('common.cancel')}
          </button>
        </div>
      )}
    </>
  );
}
