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
  const isMuted = muted || volume === 0;
  return (
    <div className="local-volume">
      <button
        className="icon-btn"
        role="checkbox"
        aria-checked={isMuted}
        aria-label={t('context.muteForMe')}
        title={t('context.muteForMe')}
        onClick={() => setLocalAudio(uid, { muted: !isMuted, volume: volume || 100 })}
      >
        {isMuted ? <EarOff size={16} /> : <Volume2 size={16} />}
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
