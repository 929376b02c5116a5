import { useState } from 'react';
import { request } from '../../backend/backend';
import { Field } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { conflictCheck } from '../../stores/editing';
import { onServer } from '../../stores/servers';
import { t } from '../../texts';
import { useServer } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { isTaken, readGroups, targetOf, useGroups } from './groups';

export default function RenameGroupWindow({ params }: WindowProps) {
  const connectionId = params.get('connectionId') ?? '';
  const server = useServer(params);
  const target = targetOf(params);
  const groupId = Number(params.get('groupId'));
  const before = params.get('name') ?? '';
  const groups = useGroups(connectionId, target);
  const [name, setName] = useState(before);
  const [expectUnchanged] = useState(() =>
    conflictCheck(t('permissionGroup.name'), before, async () => {
      const now = await readGroups(connectionId, target, true);
      // If the group was deleted, this function returns the old name, so that the user is not asked about a
      // conflict. The server then refuses the new name, and the user sees the server's error.
      return now.find(({ id }) => id === groupId)?.name ?? before;
    }),
  );
  const taken = isTaken(
    groups?.filter(({ id }) => id !== groupId),
    name,
  );
  return (
    <FormWindow
      title={t('permissionGroup.renameTitle')}
      action={t('common.save')}
      isReady={Boolean(server && name.trim()) && name.trim() !== before && !taken}
      isChanged={name !== before}
      submit={async () => {
        await expectUnchanged(name.trim());
        await request('permissions:rename-group', {
          ...onServer(server!),
          target,
          groupId,
          name: name.trim(),
        });
      }}
    >
      <Field label={t('permissionGroup.newName', { name: before })}>
        <input
          type="text"
          autoFocus
          maxLength={30}
          value={name}
          onFocus={({ target: field }) => field.select()}
          onChange={({ target: field }) => setName(field.value)}
        />
      </Field>
      {taken && <p className="failure">{t('permissionGroup.taken')}</p>}
    </FormWindow>
  );
}
