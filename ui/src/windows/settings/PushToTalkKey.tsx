import { sendHotkeys } from '../../actions/hotkeys';
import { KeyCapture } from '../../components/KeyCapture';
import { Setting } from '../../components/Setting';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';

export function PushToTalkKey({ hint }: { hint?: string }) {
  const { pushToTalkKey } = useStore(settings);
  return (
    <Setting title={t('microphone.key')} hint={hint}>
      <KeyCapture
        label={t('microphone.key')}
        binding={pushToTalkKey}
        onChange={(key) => {
          changeSettings({ pushToTalkKey: key });
          sendHotkeys();
        }}
      />
    </Setting>
  );
}
