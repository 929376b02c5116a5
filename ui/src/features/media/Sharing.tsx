import { MonitorUp, Volume2 } from 'lucide-react';
import { useId } from 'react';
import { useNode } from '../../stores/channelTree';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import type { Places } from '../feature';
import { askWhatToShow } from './PickSource';
import { Picture } from './Picture';
import { type Share, shares, stop, stopSound, viewers } from './shares';

export function ShareButton({ server }: Places['voiceButton']) {
  const { state } = useStore(server.status);
  return (
    <button
      className="voice-switch share"
      title={t('media.show')}
      aria-label={t('media.show')}
      disabled={state !== 'connected'}
      onClick={() => askWhatToShow(server)}
    >
      <MonitorUp size={18} />
    </button>
  );
}

// While anything of the user's goes out, on whatever server, he sees it here and can end it with one click.
export function Sharing() {
  return useStore(shares).map((share) => <Sign key={`${share.server.id} ${share.video}`} share={share} />);
}

function Sign({ share }: { share: Share }) {
  const { server, name, video, picture, preview, sound, isHidden } = share;
  const watching = useStore(viewers).find((each) => each.server === server);
  const about = useId();
  const count = watching?.[video] ?? 0;
  // Some of them may only watch the user's other video.
  const names = watching?.names.length === count ? watching.names.join(', ') : '';
  const self = useStore(server.tree.self);
  const { info } = useStore(server.status);
  const channel = useNode(server.tree, self?.parentId ?? '')?.name ?? '';
  return (
    <div className="sharing">
      {preview ? (
        <div
          ref={(place) => place?.replaceChildren(preview)}
          className="preview"
          role="img"
          aria-label={t('media.preview')}
        />
      ) : (
        <Picture stream={picture} label={t('media.preview')} isMirrored />
      )}
      <div>
        <strong id={about} title={name}>
          {t('media.youShow', { name })}
        </strong>
        <span>{[channel, info?.name].filter(Boolean).join(' · ')}</span>
        <span title={names}>{[t('media.viewers', { count }), names].filter(Boolean).join(' · ')}</span>
        {isHidden && <p>{t('media.minimised')}</p>}
      </div>
      <div className="ends">
        <button className="kq-btn kq-btn-danger" aria-describedby={about} onClick={() => stop(share)}>
          {t('media.stop')}
        </button>
        {sound && (
          <button
            className="icon-btn"
            title={t('media.stopSound')}
            aria-label={t('media.stopSound')}
            onClick={() => stopSound(share)}
          >
            <Volume2 size={16} />
          </button>
        )}
      </div>
    </div>
  );
}
