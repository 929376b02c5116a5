import { isUsedToWrite } from '../../actions/hotkeys';
import { KeyCapture } from '../../components/KeyCapture';
import { Setting } from '../../components/Setting';
import { t } from '../../texts';

interface TalkKeyProps {
  title: string;
  hint?: string;
  binding: string;
  onChange: (binding: string) => void;
}

// A key that opens the microphone, whatever has the focus: a letter does so while one writes in the chat, too.
export function TalkKey({ title, hint, binding, onChange }: TalkKeyProps) {
  const warning = isUsedToWrite(binding) && (
    <div role="status" className="warning">
      {t('keys.alsoWrites')}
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
