import { isUsedToWrite, types } from '../../actions/hotkeys';
import { KeyCapture } from '../../components/KeyCapture';
import { Setting } from '../../components/Setting';
import { useStore } from '../../stores/store';
import { voice } from '../../stores/voice';
import { t } from '../../texts';

interface TalkKeyProps {
  title: string;
  hint?: string;
  binding: string;
  onChange: (binding: string) => void;
}

// The setting for a push-to-talk key. If the user chooses a letter, a warning explains the effect. Usually
// the letter turns on the microphone even in a text field, and is also written there. On some desktops it is
// only written.
export function TalkKey({ title, hint, binding, onChange }: TalkKeyProps) {
  const { keysEverywhere = true, desktopShortcuts } = useStore(voice) ?? {};
  const isWatched = keysEverywhere || Object.keys(desktopShortcuts ?? {}).length > 0;
  const warning = isUsedToWrite(binding) && (
    <div role="status" className="warning">
      {t(isWatched || !types(binding) ? 'keys.alsoWrites' : 'keys.onlyWrites')}
    </div>
  );
  return (
    <Setting
      title={title}
      hint={
        (hint || warning) && (
          <>
            {hint}
            {warning}
          </>
        )
      }
    >
      <KeyCapture label={title} binding={binding} onChange={onChange} />
    </Setting>
  );
}
