import './microphone.css';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { errorText, onEvent, request, send } from '../../backend/backend';
import type { AudioDevice, AudioPreferences } from '../../backend/voice';
import { Choice } from '../Choice';
import { Failure } from '../Failure';
import { run } from '../../stores/dialogs';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { say, t } from '../../texts';
import { type Heard, judgeLevels } from './judgeLevels';

export const thresholdOf = (now: AudioPreferences | null): number | undefined =>
  now?.voiceActivation && !now.pushToTalk && now.voiceActivationMode !== 'automatic'
    ? now.activationThreshold
    : undefined;

type Direction = 'input' | 'output';

export function DeviceSelect({ direction }: { direction: Direction }) {
  const state = useStore(voice);
  const [{ inputs, outputs }, setDevices] = useState<Record<'inputs' | 'outputs', AudioDevice[]>>({
    inputs: [],
    outputs: [],
  });
  const [error, setError] = useState('');
  const devices = direction === 'input' ? inputs : outputs;
  const chosen = (direction === 'input' ? state?.inputDeviceId : state?.outputDeviceId) || 'default';

  useEffect(() => {
    const refresh = () =>
      void request('voice:get-devices').then(setDevices, (failure: unknown) => setError(errorText(failure)));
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
  const speakers =
    outputs.find(({ id }) => id === state?.outputDeviceId) ?? outputs.find((each) => each.isDefault);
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
      {direction === 'input' && speakers?.lacksMicrophone && (
        <span className="hint">{t('sound.headsetProfile', { device: speakers.name })}</span>
      )}
    </div>
  );
}

interface LevelMeterProps {
  threshold?: number; // level from which others hear the microphone; undefined = they hear everything
  volume?: number; // of the microphone
  toVolume?: ReactNode; // a link to the volume setting, if it is on another page
}

// Shows the level of the microphone, and tells the user how well others hear them.
export function LevelMeter({ threshold, volume, toVolume }: LevelMeterProps) {
  const bar = useRef<HTMLDivElement>(null);
  const [heard, setHeard] = useState<Heard>('nothing');
  const { inputDeviceId, audioErrorKind } = useStore(voice) ?? {};

  const changed = useRef(0);
  const judge = useRef(judgeLevels(threshold));

  useEffect(() => {
    setHeard('nothing');
    judge.current = judgeLevels(threshold);
    changed.current = performance.now();
  }, [inputDeviceId, audioErrorKind, threshold, volume]);
  useEffect(() => {
    const stop = () => send('voice:stop-mic-level-test');
    const forget = onEvent('voice:on-mic-level', ({ level }) => {
      // The level is painted without React, because it changes 25 times a second.
      bar.current!.style.transform = `scaleX(${level / 100})`;
      bar.current!.parentElement!.setAttribute('aria-valuenow', String(Math.round(level)));
      // After a change of the microphone or its volume, the measured levels are ignored for 500 ms, because
      // they may still belong to the old setting.
      const now = performance.now();
      if (now - changed.current > 500) setHeard(judge.current(level, now));
    });
    // The level of the microphone is only measured while the window is visible.
    const follow = () => (document.hidden ? stop() : send('voice:start-mic-level-test', {}));
    follow();
    document.addEventListener('visibilitychange', follow);
    // React does not clean up when the page is reloaded or closed, so this listener closes the microphone.
    window.addEventListener('pagehide', stop);
    return () => {
      document.removeEventListener('visibilitychange', follow);
      window.removeEventListener('pagehide', stop);
      forget();
      stop();
    };
  }, []);

  const words: Record<Heard, ReactNode> = {
    nothing: t(threshold === undefined ? 'sound.saySomething' : 'sound.passLine'),
    hardly: (
      <>
        {t('sound.hardlyHeard')} {toVolume}
      </>
    ),
    well: t('sound.heard'),
  };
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
      <div className="level-words">
        <p className="hint" role="status">
          {words[heard]}
        </p>
        {/* Invisible copies of all texts reserve room for the longest, so that nothing below moves when the
            user speaks. */}
        {Object.entries(words).map(([each, text]) => (
          <p key={each} className="hint" aria-hidden>
            {text}
          </p>
        ))}
      </div>
    </div>
  );
}
