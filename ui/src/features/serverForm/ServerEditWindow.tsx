import { useState } from 'react';
import { request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { Field, FormTabs, LongText, NumberField } from '../../components/Fields';
import { FormWindow } from '../../components/FormWindow';
import { PasswordField } from '../../components/PasswordField';
import { UnitField } from '../../components/UnitField';
import { useOnServer, useServer } from '../../components/ServerWindow';
import { type Describe, plainValue, secretValue, Unread, useEditing } from '../../components/useEditing';
import { t, type TextKey } from '../../texts';
import { IconField } from '../icons/IconField';
import type { ServerForm } from '../../backend/info';
import type { WindowProps } from '../feature';
import { GroupChoice } from '../permissions/GroupChoice';
import { mayChangeServer } from './serverRisks';
import { type FieldName, type ServerField, serverFields } from './serverFields';

// Explanations that the form shows for some groups of fields.
const hints: Partial<Record<string, TextKey>> = {
  protection: 'serverEdit.protectionHint',
  log: 'serverEdit.logHint',
};

export default function ServerEditWindow({ params }: WindowProps) {
  const server = useServer(params);
  const on = useOnServer(params);
  const editing = useEditing<ServerForm>(
    async () => {
      const form = await request('connection:get-editable-server-properties', on());
      if (!form) throw new Error(t('chat.notConnected'));
      return form;
    },
    describeField,
    ['virtualserver_password', 'virtualserver_flag_password'],
  );
  const { form, change } = editing;
  return (
    <FormWindow
      title={t('serverEdit.windowTitle')}
      action={t('common.save')}
      busyAction={t('common.saving')}
      isReady={Boolean(form?.virtualserver_name.trim()) && editing.isChanged}
      isChanged={editing.isChanged}
      submit={() =>
        editing.save(async (changes) => {
          if (server && form && !(await mayChangeServer(server, form, changes))) return false;
          return request('connection:edit-server', { ...changes, ...on() });
        })
      }
    >
      {form ? (
        <FormTabs
          label={t('form.groups')}
          tabs={Object.entries<ServerField[]>(serverFields).map(([id, fields]) => ({
            id,
            title: t(`serverEdit.group.${id}` as TextKey),
            content: (
              <>
                {id in hints && <p className="hint wide">{t(hints[id]!)}</p>}
                {fields.map((field) => (
                  <FieldView
                    key={field.name}
                    connectionId={params.get('connectionId') ?? ''}
                    field={field}
                    form={form}
                    change={change}
                  />
                ))}
              </>
            ),
          }))}
        />
      ) : (
        <Unread editing={editing} />
      )}
    </FormWindow>
  );
}

const text = (name: FieldName, value?: number) =>
  t(`serverEdit.${name}${value === undefined ? '' : `.${value}`}` as TextKey);

const describeField: Describe = ([key = ''], value) => {
  const name = key.replace('virtualserver_', '') as FieldName;
  const field = Object.values<ServerField[]>(serverFields)
    .flat()
    .find((each) => each.name === name);
  if (field?.kind === 'password') return [text(name), secretValue(value)];
  return [text(name), field?.kind === 'choice' ? text(name, Number(value)) : plainValue(value)];
};

interface FieldViewProps {
  connectionId: string;
  field: ServerField;
  form: ServerForm;
  change: (part: Partial<ServerForm>) => void;
}

function FieldView({ connectionId, field, form, change }: FieldViewProps) {
  const key = `virtualserver_${field.name}` as const;
  const label = text(field.name);
  const set = (value: string | number | boolean | null) => change({ [key]: value });
  const value = form[key];
  const [before] = useState(value);
  switch (field.kind) {
    case 'switch':
      return (
        <label className="check">
          <input type="checkbox" checked={value === true} onChange={({ target }) => set(target.checked)} />
          {label}
        </label>
      );
    case 'choice':
      return (
        <div className="field">
          <span>{label}</span>
          <Choice
            label={label}
            value={String(value)}
            options={field.values.map((each) => ({ value: String(each), label: text(field.name, each) }))}
            onChange={(chosen) => set(Number(chosen))}
          />
        </div>
      );
    case 'group':
      return (
        <div className="field">
          <span>{label}</span>
          <GroupChoice
            label={label}
            connectionId={connectionId}
            target={field.target}
            value={Number(value)}
            onChange={set}
          />
        </div>
      );
    case 'number':
      return (
        <Field label={label}>
          <NumberField
            value={Number(value)}
            min={field.min}
            max={field.max}
            isFraction={field.isFraction}
            onChange={set}
          />
        </Field>
      );
    case 'time':
    case 'bytes':
    case 'bytes-per-second':
      return (
        <UnitField
          label={label}
          kind={field.kind}
          // -1 means "unlimited". Some servers send the largest possible number instead.
          value={Number(value) > Number.MAX_SAFE_INTEGER ? -1 : Number(value)}
          none={field.kind === 'time' ? undefined : { value: -1, label: t('channelEdit.unlimited') }}
          onChange={set}
        />
      );
    case 'lines':
      return (
        <Field label={label} isWide>
          <LongText
            rows={2}
            dir="auto"
            // If the server already has a longer text, the user can still change the other fields.
            longest={value === before ? Infinity : field.longest}
            value={String(value)}
            onChange={({ target }) => set(target.value)}
          />
        </Field>
      );
    case 'icon':
      return (
        <div className="field">
          <span>{label}</span>
          <IconField label={label} connectionId={connectionId} value={Number(value)} onChange={set} />
        </div>
      );
    case 'password':
      return (
        <PasswordField
          label={label}
          password={value === null ? '' : String(value) || undefined}
          isSet={form.virtualserver_flag_password}
          isReadable
          onChange={(password) => set(password === undefined ? '' : password || null)}
        />
      );
    default:
      return (
        <Field label={label}>
          <input
            type="text"
            required={field.name === 'name'}
            autoFocus={field.name === 'name'}
            maxLength={field.longest}
            value={String(value)}
            onChange={({ target }) => set(target.value)}
          />
        </Field>
      );
  }
}
