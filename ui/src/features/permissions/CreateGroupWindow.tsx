import { useEffect, useState } from 'react';
import { request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Field } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import { useServer } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import type { Group } from '../../backend/permissions';
import { isTaken, standardGroup, targetOf, useGroups } from './groups';
import { useMay } from '../../stores/rights';

const types = [
  { value: 1, label: 'permissionGroup.regular', needs: '' },
  { value: 0, label: 'permissionGroup.template', needs: 'b_serverinstance_modify_templates' },
  { value: 2, label: 'permissionGroup.query', needs: 'b_serverinstance_modify_querygroup' },
] as const;

export default function CreateGroupWindow({ params }: WindowProps) {
  const connectionId = params.get('connectionId') ?? '';
  const server = useServer(params);
  const target = targetOf(params);
  const groups = useGroups(connectionId, target);
  const may = useMay(connectionId);
  const [name, setName] = useState('');
  const [type, setType] = useState(1);
  // The id of the group whose permissions are copied. '' = none, undefined = the user has not chosen yet.
  const [chosen, setChosen] = useState<string>();
  const guests = useGuests(server, groups);
  // By default, a new group gets the permissions of the guests' group. When people join the new group, they
  // leave the guests' group. If the new group were empty, they would lose the permissions that every guest
  // has.
  const isForPeople = target === 'server' && type === 1;
  const template = chosen ?? (isForPeople && guests ? String(guests.id) : '');
  const isTemplateKnown = chosen !== undefined || !isForPeople || guests !== undefined;
  const taken = isTaken(groups, name);
  const offered = types.filter(({ needs }) => !needs || may(needs));
  return (
    <FormWindow
      title={t(`permissionGroup.create.${target}`)}
      action={t('permissionGroup.create')}
      isReady={Boolean(server && name.trim()) && !taken && isTemplateKnown}
      submit={() =>
        request('permissions:create-group', {
          ...onServer(server!),
          target,
          name: name.trim(),
          type,
          ...(template && { templateGroupId: Number(template) }),
        })
      }
    >
      <Field label={t('permissionGroup.name')}>
        <input
          type="text"
          autoFocus
          maxLength={30}
          value={name}
          onChange={({ target: field }) => setName(field.value)}
        />
      </Field>
      {taken && <p className="failure">{t('permissionGroup.taken')}</p>}
      <div className="field">
        <span>{t('permissionGroup.like')}</span>
        <Choice
          label={t('permissionGroup.like')}
          value={template}
          options={[
            { value: '', label: t('permissionGroup.empty') },
            ...(groups ?? []).map(({ id, name: label }) => ({ value: String(id), label })),
          ]}
          onChange={setChosen}
        />
      </div>
      {offered.length > 1 && (
        <div className="field">
          <span>{t('permissionGroup.type')}</span>
          <Choice
            label={t('permissionGroup.type')}
            value={String(type)}
            options={offered.map(({ value, label }) => ({ value: String(value), label: t(label) }))}
            onChange={(wanted) => setType(Number(wanted))}
          />
        </div>
      )}
    </FormWindow>
  );
}

// The default server group, which holds everybody who is in no other group. Null if the user may not know it,
// undefined until the server has answered.
function useGuests(server: Server | null, groups: Group[] | null): Group | null | undefined {
  const [id, setId] = useState<number>();
  useEffect(() => {
    if (!server || !groups) return; // waits for the groups: this effect runs again when they are loaded
    let isWanted = true;
    const take = (found = 0) => void (isWanted && setId(found));
    standardGroup(server, 'server').then(take, () => take());
    return () => void (isWanted = false);
  }, [server, groups]);
  return groups && id !== undefined ? (groups.find((group) => group.id === id) ?? null) : undefined;
}
