import { useState } from 'react';
import { request } from '../../backend/backend';
import { FormWindow } from '../../components/FormWindow';
import { t } from '../../texts';

export default function ProfileCreateWindow() {
  const [name, setName] = useState('');
  return (
    <FormWindow
      title={t('profileCreate.windowTitle')}
      action={t('profileCreate.create')}
      busyAction={t('profileCreate.busy')}
      isReady={name.trim() !== ''}
      submit={() => request('identity:create', { name: name.trim() })}
    >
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
    </FormWindow>
  );
}
