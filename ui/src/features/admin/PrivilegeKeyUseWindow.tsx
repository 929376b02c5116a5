import { useState } from 'react';
import { errorKind, request } from '../../backend/backend';
import { Field } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { onServer } from '../../stores/servers';
import { t } from '../../texts';
import type { WindowProps } from '../feature';
import { useServer, useServerName } from '../../components/ServerWindow';

export default function PrivilegeKeyUseWindow({ params }: WindowProps) {
  const server = useServer(params);
  const name = useServerName(server);
  const [key, setKey] = useState('');
  const token = key.trim();

  async function use(): Promise<void> {
    try {
      await request('connection:use-privilege-key', { ...onServer(server!), token });
    } catch (error) {
      throw errorKind(error) === 'privilege-key' ? new Error(t('privilegeKey.invalid')) : error;
    }
  }
  return (
    <FormWindow
      title={t('window.privilegeKeyUse')}
      action={t('privilegeKey.use')}
      isReady={token !== '' && name !== undefined}
      submit={use}
      thanks={t('log.privilegeKeyUsed')}
    >
      <p>
        {name === undefined
          ? t(server ? 'admin.serverGone' : 'failure.noServer')
          : t('privilegeKey.useText', { name })}
      </p>
      <Field label={t('privilegeKey.key')}>
        <input
          type="text"
          value={key}
          autoFocus
          spellCheck={false}
          autoComplete="off"
          onChange={({ target }) => setKey(target.value)}
        />
      </Field>
    </FormWindow>
  );
}
