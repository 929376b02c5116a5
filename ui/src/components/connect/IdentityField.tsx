import { useState } from 'react';
import { quietly, request } from '../../backend/backend';
import type { Identity } from '../../backend/identity';
import { Choice } from '../Choice';
import { run } from '../../stores/dialogs';
import { useOnFocus } from '../useOnFocus';
import { t } from '../../texts';

interface IdentityFieldProps {
  value?: string; // undefined = the active identity
  onChange: (id: string | undefined) => void;
}

export function IdentityField({ value, onChange }: IdentityFieldProps) {
  const [identities, setIdentities] = useState<Identity[]>([]);
  const [active, setActive] = useState('…');
  useOnFocus(() => {
    run(request('identity:list').then(setIdentities));
    quietly(request('identity:get-active').then(({ name }) => setActive(name)));
  });
  const isGone = value && identities.length > 0 && identities.every(({ id }) => id !== value);
  return (
    <div className="field">
      <span>{t('connect.identity')}</span>
      <Choice
        label={t('connect.identity')}
        value={value ?? ''}
        options={[
          { value: '', label: t('connect.activeIdentity', { name: active }) },
          ...identities.map(({ id, name }) => ({ value: id, label: name })),
          ...(isGone ? [{ value, label: t('failure.identityMissing') }] : []),
        ]}
        onChange={(id) => onChange(id || undefined)}
      />
    </div>
  );
}
