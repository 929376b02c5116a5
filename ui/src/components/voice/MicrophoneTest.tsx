import './microphone.css';
import { useEffect, useRef, useState } from 'react';
import { errorText, onEvent, request, send } from '../../backend/backend';
import type { AudioDevice, AudioPreferences } from '../../backend/voice';
import { Choice } from '../Choice';
import { Failure } from '../Failure';
import { run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { say, t } from '../../texts';

export const thresholdOf = (now: AudioPreferences | null): number | undefined =>
  now?.voiceActivation && !now.pushToTalk && now.voiceActivationMode !== 'automatic'
    ? now.activationThreshold
    : undefined;

type Direction = 'input' | 'output';

export function DeviceSelect({ direction }: { direction: Direction }) {
  const state = useStore(voice);
  const [devices, setDevices] = useState<AudioDevice[]>([]);
  const [error, setError] = useState('');
  const chosen = (direction === 'input' ? state?.inputDeviceId : state?.outputDeviceId) || 'default';

  useEffect(() => {
    const refresh = () =>
      void request('voice:get-devices').then(
        ({ inputs, outputs }) => setDevices(direction === 'input' ? inputs : outputs),
        (failure: unknown) => setError(errorText(failure)),
      );
    refresh();
    return onEvent('voice:on-devices-changed', refresh);
  }, []);

  function choose(id: string): void {
    const name = devices.find((device) => device.id === id)?.name ?? '';
    const work = request(direction === 'input' ? 'voice:set-input-device' : 'voice:set-output-device', {
      id,
      name,
    });
    run(work.then((now) => voice.set(now)));
  }

  const known = devices.map(({ id, name }) => ({ value: id, label: name }));
  const missing =
    chosen === 'default' || devices.some(({ id }) => id === chosen)
      ? []
      : [{ value: chosen, label: t('sound.missingDevice', { name: chosen.replace(/^ma-/, '') }) }];
  const isAboutThis = (state?.audioErrorKind === 'loudspeaker') === (direction === 'output');
  const trouble = isAboutThis ? say(state?.audioErrorWords ?? '') : '';
  return (
    <div className="field">
      <span>{t(`sound.${direction}`)}</span>
      <Choice
        label={t(`sound.${direction}`)}
        value={chosen}
        options={[{ value: 'default', label: t('sound.defaultDevice') }, ...known, ...missing]}
        onChange={choose}
      />
      <Failure text={error || trouble} />
    </div>
  );
}

// Shows what the microphone hears, for as long as it is on the page. The mark shows from where on others hear it.
// Undefined: they hear all.
export function LevelMeter({ threshold }: { threshold?: number }) {
  const bar = useRef<HTMLDivElement>(null);
  const [heard, setHeard] = useState(false);
  const { inputDeviceId, audioErrorKind } = useStore(voice) ?? {};

  const changed = useRef(0);
  const needed = useRef(0);
  needed.current = Math.max(12, threshold ?? 0);

  useEffect(() => {
    setHeard(false);
    changed.current = performance.now();
  }, [inputDeviceId, audioErrorKind]);
  useEffect(() => {
    const stop = () => send('voice:stop-mic-level-test');
    const forget = onEvent('voice:on-mic-level', ({ level }) => {
      // Painted without React: this happens 25 times a second.
      bar.current!.style.transform = `scaleX(${level / 100})`;
      bar.current!.parentElement!.setAttribute('aria-valuenow', String(Math.round(level)));
      // What the microphone before it heard is still on its way for a moment.
      if (level > needed.current && performance.now() - changed.current > 500) setHeard(true);
    });
    // Nobody sees it in a hidden window.
    const follow = () => (document.hidden ? stop() : send('voice:start-mic-level-test', {}));
    follow();
    document.addEventListener('visibilitychange', follow);
    // Nothing but this closes the microphone again.
    window.addEventListener('pagehide', stop);
    return () => {
      document.removeEventListener('visibilitychange', follow);
      window.removeEventListener('pagehide', stop);
      forget();
      stop();
    };
  }, []);

  return (
    <div className="level">
      <div
        className="level-track"
        role="meter"
        aria-label={t('sound.level')}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={0}
      >
        <div ref={bar} className="level-bar" />
        {threshold !== undefined && (
          <div className="level-threshold" style={{ insetInlineStart: `${threshold}%` }} />
        )}
      </div>
      <p className="hint" role="status">
        {t(heard ? 'sound.heard' : 'sound.saySomething')}
        {!heard && threshold !== undefined && ` ${t('microphone.thresholdHint')}`}
      </p>
    </div>
  );
}
