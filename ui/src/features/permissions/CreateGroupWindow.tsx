import { useState } from 'react';
import { request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Field } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { onServer } from '../../stores/servers';
import { t } from '../../texts';
import { useServer } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { isTaken, targetOf, useGroups } from './groups';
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
  const [template, setTemplate] = useState('');
  const taken = isTaken(groups, name);
  const offered = types.filter(({ needs }) => !needs || may(needs));
  return (
    <FormWindow
      title={t(`permissionGroup.create.${target}`)}
      action={t('permissionGroup.create')}
      isReady={Boolean(server && name.trim()) && !taken}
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
          onChange={setTemplate}
        />
      </div>
      {offered.length > 1 && (
        <div className="field">
          <span>{t('permissionGroup.type')}</span>
          <Choice
            label={t('permissionGroup.type')}
            value={String(type)}
            options={offered.map(({ value, label }) => ({ value: String(value), label: t(label) }))}
            onChange={(chosen) => setType(Number(chosen))}
          />
        </div>
      )}
    </FormWindow>
  );
}
