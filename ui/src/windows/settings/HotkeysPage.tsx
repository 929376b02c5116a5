import { chooseHotkey, type HotkeyAction, hotkeyActions } from '../../actions/hotkeys';
import { KeyCapture } from '../../components/KeyCapture';
import { Setting } from '../../components/Setting';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';
import { BackgroundKeys } from './BackgroundKeys';
import { PushToTalkKey } from './PushToTalkKey';

export function HotkeysPage() {
  const { hotkeys } = useStore(settings);
  const keysEverywhere = useStore(voice)?.keysEverywhere;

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
              onChange={(binding) => chooseHotkey(action, binding)}
            />
          </Setting>
        ))}
      </section>
      <BackgroundKeys shown={['push-to-talk', ...hotkeys.map(({ action }) => action)]} />
    </>
  );
}
