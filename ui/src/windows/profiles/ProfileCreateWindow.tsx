import { type FormEvent, useState } from 'react';
import { errorText, request, tellWindow } from '../../backend/backend';
import { WindowFrame } from '../../components/WindowFrame';
import { t } from '../../texts';

export default function ProfileCreateWindow() {
  const [name, setName] = useState('');
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function create(event: FormEvent): Promise<void> {
    event.preventDefault();
    setBusy(true);
    try {
      await request('identity:create', { name: name.trim() });
      tellWindow('plugin:window|close');
    } catch (failure) {
      setError(errorText(failure));
      setBusy(false);
    }
  }

  return (
    <WindowFrame title={t('profileCreate.windowTitle')} onlyClose>
      <form className="small-form" onSubmit={(event) => void create(event)}>
        <div className="form-fields">
          <p className="hint">{t('profileCreate.text')}</p>
          <label className="field">
            <span>{t('profiles.name')}</span>
            <input
              type="text"
              required
              autoFocus
              maxLength={60}
              value={name}
              onChange={(event) => setName(event.target.value)}
            />
          </label>
          {error && (
            <p className="failure" role="alert">
              {error}
            </p>
          )}
        </div>
        <div className="button-row">
          <button type="button" className="kq-btn" onClick={() => tellWindow('plugin:window|close')}>
            {t('common.cancel')}
          </button>
          <button className="kq-btn kq-btn-primary" disabled={busy || !name.trim()}>
            {t(busy ? 'profileCreate.busy' : 'profileCreate.create')}
          </button>
        </div>
      </form>
    </WindowFrame>
  );
}
