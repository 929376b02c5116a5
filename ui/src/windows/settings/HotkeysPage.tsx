import { type HotkeyAction, hotkeyActions, sendHotkeys } from '../../actions/hotkeys';
import { KeyCapture } from '../../components/KeyCapture';
import { Setting } from '../../components/Setting';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';
import { BackgroundKeys } from './BackgroundKeys';
import { PushToTalkKey } from './PushToTalkKey';

export function HotkeysPage() {
  const { hotkeys } = useStore(settings);
  const keysEverywhere = useStore(voice)?.keysEverywhere;

  function bind(action: HotkeyAction, binding: string): void {
    // One key does one thing: it is taken from whatever had it.
    const others = hotkeys.filter((each) => each.action !== action && each.binding !== binding);
    changeSettings({ hotkeys: binding ? [...others, { action, binding }] : others });
    sendHotkeys();
  }

  return (
    <>
      {keysEverywhere && <p className="hint settings-intro">{t('hotkeys.intro')}</p>}
      <section className="kq-card">
        <PushToTalkKey hint={t('hotkeys.talkHint')} />
        {(Object.keys(hotkeyActions) as HotkeyAction[]).map((action) => (
          <Setting key={action} title={t(`hotkeys.${action}`)}>
            <KeyCapture
              label={t(`hotkeys.${action}`)}
              binding={hotkeys.find((each) => each.action === action)?.binding ?? ''}
              onChange={(binding) => bind(action, binding)}
            />
          </Setting>
        ))}
      </section>
      <BackgroundKeys shown={['push-to-talk', ...hotkeys.map(({ action }) => action)]} />
    </>
  );
}
