import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import type { Identity } from '../../backend/identity';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';

interface IdentityFieldProps {
  value?: string; // none: the active one
  onChange: (id: string | undefined) => void;
}

export function IdentityField({ value, onChange }: IdentityFieldProps) {
  const [identities, setIdentities] = useState<Identity[]>([]);
  useEffect(() => run(request('identity:list').then(setIdentities)), []);
  return (
    <label className="field">
      <span>{t('connect.identity')}</span>
      <select value={value ?? ''} onChange={(event) => onChange(event.target.value || undefined)}>
        <option value="">{t('connect.activeIdentity')}</option>
        {identities.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
    </label>
  );
}
