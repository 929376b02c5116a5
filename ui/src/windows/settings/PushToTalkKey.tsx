import { chooseTalkKey } from '../../actions/hotkeys';
import { settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { TalkKey } from './TalkKey';

export function PushToTalkKey({ hint }: { hint?: string }) {
  const { pushToTalkKey } = useStore(settings);
  return <TalkKey title={t('microphone.key')} hint={hint} binding={pushToTalkKey} onChange={chooseTalkKey} />;
}
