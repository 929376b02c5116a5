import { EarOff, Volume2 } from 'lucide-react';
import { setLocalAudio } from '../../actions/people';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { percent, t } from '../../texts';
import { VolumeSlider } from './VolumeSlider';

// The volume at which the user hears a person, here and on every other server.
export function LocalVolume({ uid }: { uid: string }) {
  const audio = useStore(settings, ({ people }) => people[uid]);
  const { volume, muted } = { volume: 100, muted: false, ...audio };
  return (
    <div className="local-volume">
      <button
        className="icon-btn"
        role="checkbox"
        aria-checked={muted}
        aria-label={t('context.muteForMe')}
        title={t('context.muteForMe')}
        onClick={() => setLocalAudio(uid, { muted: !muted })}
      >
        {muted ? <EarOff size={16} /> : <Volume2 size={16} />}
      </button>
      <VolumeSlider
        volume={volume}
        disabled={muted}
        onChange={(chosen) => setLocalAudio(uid, { volume: chosen })}
      />
      <output>{percent(volume)}</output>
    </div>
  );
}
