import { FormWindow } from '../../components/FormWindow';
import { t } from '../../texts';
import type { WindowProps } from '../feature';

// A link that leads friends to where the user is.
export default function InviteWindow({ params }: WindowProps) {
  const link = params.get('link') ?? '';
  return (
    <FormWindow
      title={t('window.inviteFriend')}
      action={t('textMenu.copyLink')}
      isReady
      submit={() => navigator.clipboard.writeText(link)}
    >
      <p className="hint">{t('invite.text')}</p>
      <input
        type="text"
        readOnly
        autoFocus
        aria-label={t('window.inviteFriend')}
        value={link}
        onFocus={({ target }) => target.select()}
      />
    </FormWindow>
  );
}
