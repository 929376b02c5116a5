import { Volume2 } from 'lucide-react';
import { request } from '../../backend/backend';
import { Slider } from '../../components/Setting';
import { DeviceSelect } from '../../components/voice/MicrophoneTest';
import { useAudioPreferences } from '../../components/voice/useAudioPreferences';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';

export function PlaybackPage() {
  const { preferences, change } = useAudioPreferences();
  if (!preferences) return null;
  return (
    <>
      <section className="kq-card spacious">
        <DeviceSelect direction="output" />
        <button className="kq-btn" onClick={() => run(request('voice:play-test-sound'))}>
          <Volume2 size={15} />
          {t('playback.test')}
        </button>
      </section>
      <section className="kq-card">
        <Slider
          title={t('playback.volume')}
          hint={t('playback.volumeHint')}
          value={preferences.masterVolume}
          max={100}
          onChange={(value) => change({ masterVolume: value }, request('voice:set-master-volume', value))}
        />
        <Slider
          title={t('playback.boost')}
          hint={t('playback.boostHint')}
          value={preferences.playbackBoost}
          min={100}
          max={200}
          onChange={(value) => change({ playbackBoost: value }, request('voice:set-playback-boost', value))}
        />
      </section>
    </>
  );
}
