import { MonitorUp, Volume2 } from 'lucide-react';
import { useEffect, useId } from 'react';
import { keepFocusOnClick } from '../../components/keepFocus';
import { useNode } from '../../stores/channelTree';
import { connections, type Server, serverById } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import type { Slots } from '../feature';
import { StreamView } from './StreamView';
import {
  end,
  followShares,
  shareOf,
  openShareDialog,
  type ShareSummary,
  shareSummaries,
} from './shareSummaries';

export function ShareButton({ server }: Slots['voiceButton']) {
  const { state } = useStore(server.status);
  return (
    <button
      className="voice-switch share"
      title={t('media.show')}
      aria-label={t('media.show')}
      disabled={state !== 'connected'}
      onMouseDown={keepFocusOnClick}
      onClick={() => openShareDialog(server)}
    >
      <MonitorUp size={18} />
    </button>
  );
}

// Shows what the user shares, on any server, with a button to stop it.
export function Sharing() {
  useEffect(followShares, []);
  return useStore(shareSummaries).map((summary) => {
    const server = serverById(summary.connectionId);
    return server && <SummaryView key={`${server.id} ${summary.video}`} server={server} summary={summary} />;
  });
}

function SummaryView({ server, summary }: { server: Server; summary: ShareSummary }) {
  const { name, count, names, hasSound, isHidden } = summary;
  // The share itself, with its preview. Only the main window has it. In all other windows it is undefined,
  // and only the data in `summary` are known.
  const share = shareOf(summary);
  const about = useId();
  const self = useStore(server.tree.self);
  const { info } = useStore(server.status);
  const channel = useNode(server.tree, self?.parentId ?? '')?.name ?? '';
  const place = [channel, info?.name].filter(Boolean).join(' · ');
  const isElsewhere = useStore(connections, ({ active }) => active !== server);
  return (
    <div className="sharing">
      {share?.preview ? (
        <div
          ref={(place) => place?.replaceChildren(share.preview!)}
          className="preview"
          role="img"
          aria-label={t('media.preview')}
        />
      ) : (
        share && <StreamView stream={share.picture} label={t('media.preview')} isMirrored />
      )}
      <div>
        <strong id={about} title={`${name}\n${place}`}>
          {t('media.youShow', { name })}
        </strong>
        {isElsewhere && <span>{place}</span>}
        <span title={names}>{[t('media.viewers', { count }), names].filter(Boolean).join(' · ')}</span>
        {isHidden && <p>{t('media.minimised')}</p>}
      </div>
      <div className="ends">
        <button className="kq-btn kq-btn-danger" aria-describedby={about} onClick={() => end(summary)}>
          {t('media.stop')}
        </button>
        {hasSound && (
          <button
            className="icon-btn"
            title={t('media.stopSound')}
            aria-label={t('media.stopSound')}
            onClick={() => end(summary, true)}
          >
            <Volume2 size={16} />
          </button>
        )}
      </div>
      {hasSound && <p>{t('media.withSound')}</p>}
    </div>
  );
}
