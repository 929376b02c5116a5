import type { MouseEvent } from 'react';
import { request } from '../../backend/backend';
import type { VoiceActivationMode } from '../../backend/voice';
import { Choice } from '../../components/Choice';
import { Setting, Slider, Switch } from '../../components/Setting';
import { DeviceSelect, LevelMeter, thresholdOf } from '../../components/voice/MicrophoneTest';
import { useAudioPreferences } from '../../components/voice/useAudioPreferences';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';
import { BackgroundKeys } from './BackgroundKeys';
import { PushToTalkKey } from './PushToTalkKey';

// Moves the focus from a clicked radio button to the settings page, so that the arrow keys scroll the page.
// On the button, they would select the next option, which might turn the microphone on. The browser gives the
// button the focus after the click, so this function waits with a timeout.
function leaveToPage({ detail }: MouseEvent): void {
  if (detail > 0) setTimeout(() => document.getElementById('settings-page')?.focus({ preventScroll: true }));
}

type Way = 'activation' | 'push-to-talk' | 'always';
const ways: Way[] = ['activation', 'push-to-talk', 'always'];
const modes: VoiceActivationMode[] = ['volume-gate', 'hybrid', 'automatic'];

export function MicrophonePage() {
  const { preferences, change } = useAudioPreferences();
  const { keysEverywhere = true } = useStore(voice) ?? {};
  if (!preferences) return null;

  const { voiceActivation, pushToTalk, voiceActivationMode } = preferences;
  const way: Way = pushToTalk ? 'push-to-talk' : voiceActivation ? 'activation' : 'always';
  const threshold = thresholdOf(preferences);
  const byVolume = threshold !== undefined;

  function chooseWay(next: Way): void {
    const now = { voiceActivation: next === 'activation', pushToTalk: next === 'push-to-talk' };
    change(
      now,
      request('voice:set-voice-activation', { enabled: now.voiceActivation, pushToTalk: now.pushToTalk }),
    );
  }

  return (
    <>
      <section className="kq-card spacious">
        <DeviceSelect direction="input" />
        <LevelMeter threshold={threshold} volume={preferences.microphoneVolume} />
      </section>

      <section className="kq-card">
        <h3>{t('microphone.when')}</h3>
        <div role="radiogroup" aria-label={t('microphone.when')}>
          {ways.map((each) => (
            <label key={each} className="choice" onClick={leaveToPage}>
              <input type="radio" name="way" checked={way === each} onChange={() => chooseWay(each)} />
              {t(`microphone.way.${each}`)}
              {(each !== 'push-to-talk' || keysEverywhere) && (
                <span className="hint">{t(`microphone.wayHint.${each}`)}</span>
              )}
            </label>
          ))}
        </div>
        {way === 'push-to-talk' && <PushToTalkKey />}
        {way === 'activation' && (
          <Setting title={t('microphone.mode')}>
            <Choice
              label={t('microphone.mode')}
              value={voiceActivationMode}
              options={modes.map((mode) => ({ value: mode, label: t(`microphone.mode.${mode}`) }))}
              onChange={(mode) =>
                change({ voiceActivationMode: mode }, request('voice:set-voice-activation-mode', { mode }))
              }
            />
          </Setting>
        )}
        {byVolume && (
          <Slider
            title={t('microphone.threshold')}
            hint={t('microphone.thresholdHint')}
            value={threshold}
            min={1}
            max={100}
            format={String}
            onChange={(threshold) =>
              change({ activationThreshold: threshold }, request('voice:set-voice-activation', { threshold }))
            }
          />
        )}
      </section>

      {way === 'push-to-talk' && <BackgroundKeys shown={['push-to-talk']} />}

      <section className="kq-card">
        <Slider
          title={t('microphone.volume')}
          value={preferences.microphoneVolume}
          max={300}
          onChange={(value) =>
            change({ microphoneVolume: value }, request('voice:set-microphone-volume', value))
          }
        />
        <Slider
          title={t('microphone.noise')}
          hint={t('microphone.noiseHint')}
          value={preferences.noiseSuppressionStrength}
          max={100}
          onChange={(value) =>
            change(
              { noiseSuppressionStrength: value },
              request('voice:set-noise-suppression-strength', value),
            )
          }
        />
        <Switch
          title={t('microphone.echo')}
          hint={t('microphone.echoHint')}
          isOn={preferences.echoCancellation}
          onChange={(on) => change({ echoCancellation: on }, request('voice:set-echo-cancellation', on))}
        />
        <Switch
          title={t('microphone.gain')}
          hint={t('microphone.gainHint')}
          isOn={preferences.autoGain}
          onChange={(on) => change({ autoGain: on }, request('voice:set-auto-gain', on))}
        />
      </section>
    </>
  );
}
