import { request } from '../../backend/backend';
import { FormWindow } from '../../components/FormWindow';
import { t } from '../../texts';
import type { WindowProps } from '../feature';
import { reachWarning } from './link';

// Shows a link that brings friends to the user's server or channel.
export default function InviteWindow({ params }: WindowProps) {
  const link = params.get('link') ?? '';
  const reach = reachWarning(link);
  return (
    <FormWindow
      title={t('window.inviteFriend')}
      action={t('textMenu.copyLink')}
      isReady
      submit={() => request('app:copy-text', link)}
    >
      <p className="hint">
        {t('invite.text')} {reach && t(reach)}
      </p>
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
