import './connect.css';
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { errorText, quietly, request } from '../../backend/backend';
import type { ConnectPayload } from '../../backend/connection';
import { isSameServer } from '../../stores/serverAddress';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t, type TextKey } from '../../texts';
import { Failure } from '../Failure';
import { useWork } from '../useWork';
import { ForumAccountField, useForumAccount } from './ForumAccountField';
import { IdentityField } from './IdentityField';

interface ConnectFormProps {
  connect: (payload: ConnectPayload) => Promise<void>; // its failure is shown in the form
  onResize?: () => void; // the form has become taller or shorter
}

type Field = 'address' | 'nickname' | 'password' | 'defaultChannel' | 'channelPassword' | 'privilegeKey';

export function ConnectForm({ connect, onResize }: ConnectFormProps) {
  const [values, setValues] = useState<ConnectPayload>({
    address: settings.get().lastAddresses[0] ?? '',
    nickname: settings.get().nickname,
    newTab: true,
  });
  const { lastAddresses, accountShownAt } = useStore(settings);
  const [hasServers, setHasServers] = useState(false);
  const [showMore, setShowMore] = useState(false);
  const { busy, error, work } = useWork(errorText);
  const account = useForumAccount();
  const showsAccount =
    values.useForumIdentity ?? accountShownAt.some((known) => isSameServer(known, values.address));

  useEffect(() => {
    quietly(request('connection:list').then(({ connections }) => setHasServers(connections.length > 0)));
  }, []);
  useEffect(() => onResize?.(), [showMore, error, account === null]);
  const lastAddress = useRef<HTMLInputElement>(null);
  useEffect(() => lastAddress.current?.select(), []);

  function submit(event: FormEvent): void {
    event.preventDefault();
    if (busy) return;
    const address = values.address.trim();
    changeSettings({ nickname: values.nickname ?? '', firstStartDone: true });
    void work(() => connect({ ...values, address, useForumIdentity: account ? showsAccount : undefined }));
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
    <form className="connect-form" onSubmit={submit}>
      <div className="connect-fields">
        {field('address', 'connect.address', {
          required: true,
          autoFocus: true,
          ref: lastAddress,
          placeholder: t('connect.addressExample'),
          spellCheck: false,
        })}
        {field('nickname', 'connect.nickname', { required: true, maxLength: 30, spellCheck: false })}
        {field('password', 'connect.password', { placeholder: t('connect.ifNeeded') })}
      </div>
      {lastAddresses.length > 1 && (
        <p className="last-addresses">
          <span className="hint">{t('connect.last')}</span>
          {lastAddresses.map((address) => (
            <button
              key={address}
              type="button"
              className="link-btn"
              onClick={() => setValues({ ...values, address, useForumIdentity: undefined })}
            >
              {address}
            </button>
          ))}
        </p>
      )}
      <ForumAccountField
        account={account}
        value={showsAccount}
        onChange={(useForumIdentity) => setValues({ ...values, useForumIdentity })}
      />
      <Failure text={error} />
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
      {/* Below the button that opens it, which stays under the pointer. */}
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
    </form>
  );
}
