import './connect.css';
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type FormEvent, useEffect, useState } from 'react';
import { errorText, request } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/records';
import { changeSettings, settings } from '../../stores/settings';
import { t, type TextKey } from '../../texts';
import { IdentityField } from './IdentityField';

interface ConnectFormProps {
  connect: (payload: ConnectPayload) => Promise<void>; // its failure is shown in the form
  onResize?: () => void; // the form has become taller or shorter
}

type Field = 'address' | 'nickname' | 'password' | 'defaultChannel' | 'channelPassword' | 'privilegeKey';

export function ConnectForm({ connect, onResize }: ConnectFormProps) {
  const [values, setValues] = useState<ConnectPayload>({
    address: settings.get().lastAddress,
    nickname: settings.get().nickname,
    newTab: true,
  });
  const [hasServers, setHasServers] = useState(false);
  const [showMore, setShowMore] = useState(false);
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);

  useEffect(() => {
    request('connection:list').then(
      ({ connections }) => setHasServers(connections.length > 0),
      (failure: unknown) => setError(errorText(failure)),
    );
  }, []);
  useEffect(() => onResize?.(), [showMore, error]);

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    if (busy) return;
    setBusy(true);
    setError('');
    const address = values.address.trim();
    changeSettings({ nickname: values.nickname ?? '', lastAddress: address, firstStartDone: true });
    try {
      await connect({ ...values, address });
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      setBusy(false);
    }
  }

  const field = (name: Field, label: TextKey, more: object = {}) => (
    <label className="field">
      <span>{t(label)}</span>
      <input
        type={/password/i.test(name) ? 'password' : 'text'}
        value={values[name] ?? ''}
        onChange={(event) => setValues({ ...values, [name]: event.target.value })}
        {...more}
      />
    </label>
  );

  return (
    <form className="connect-form" onSubmit={(event) => void submit(event)}>
      <div className="connect-fields">
        {field('address', 'connect.address', {
          required: true,
          autoFocus: true,
          placeholder: t('connect.addressExample'),
          spellCheck: false,
        })}
        {field('nickname', 'connect.nickname', { required: true, maxLength: 30, spellCheck: false })}
        {field('password', 'connect.password', { placeholder: t('connect.ifNeeded') })}
      </div>
      {showMore && (
        <div className="connect-fields">
          {field('defaultChannel', 'connect.channel')}
          {field('channelPassword', 'connect.channelPassword')}
          {field('privilegeKey', 'connect.privilegeKey')}
          <IdentityField
            value={values.identityId}
            onChange={(identityId) => setValues({ ...values, identityId })}
          />
        </div>
      )}
      {error && (
        <p className="failure" role="alert">
          {error}
        </p>
      )}
      <div className="connect-buttons">
        <button
          type="button"
          className="kq-btn quiet"
          aria-expanded={showMore}
          onClick={() => setShowMore(!showMore)}
        >
          {showMore ? <ChevronUp size={14} /> : <ChevronDown size={14} />}
          {t('connect.more')}
        </button>
        {hasServers && (
          <label className="check">
            <input
              type="checkbox"
              checked={values.newTab}
              onChange={(event) => setValues({ ...values, newTab: event.target.checked })}
            />
            {t('connect.newTab')}
          </label>
        )}
        <button type="submit" className="kq-btn kq-btn-primary" disabled={busy}>
          {t(busy ? 'connect.connecting' : 'connect.connect')}
        </button>
      </div>
    </form>
  );
}
