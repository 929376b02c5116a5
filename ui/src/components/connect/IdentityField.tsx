import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import type { Identity } from '../../backend/identity';
import { Choice } from '../Choice';
import { run } from '../../stores/dialogs';
import { t } from '../../texts';

interface IdentityFieldProps {
  value?: string; // none: the active one
  onChange: (id: string | undefined) => void;
}

export function IdentityField({ value, onChange }: IdentityFieldProps) {
  const [identities, setIdentities] = useState<Identity[]>([]);
  useEffect(() => run(request('identity:list').then(setIdentities)), []);
  const isGone = value && identities.length > 0 && identities.every(({ id }) => id !== value);
  return (
    <div className="field">
      <span>{t('connect.identity')}</span>
      <Choice
        label={t('connect.identity')}
        value={value ?? ''}
        options={[
          { value: '', label: t('connect.activeIdentity') },
          ...identities.map(({ id, name }) => ({ value: id, label: name })),
          ...(isGone ? [{ value, label: t('failure.identityMissing') }] : []),
        ]}
        onChange={(id) => onChange(id || undefined)}
      />
    </div>
  );
}
