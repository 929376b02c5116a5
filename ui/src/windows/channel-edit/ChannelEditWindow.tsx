import './channelEdit.css';
import { type ReactNode, useState } from 'react';
import { request } from '../../backend/backend';
import type { ChannelForm } from '../../backend/connection';
import { FormWindow } from '../../components/FormWindow';
import { rootId } from '../../stores/channelTree';
import { connections, serverById, startServers } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import type { WindowProps } from '../../features/feature';

startServers();

const types = ['temporary', 'semi-permanent', 'permanent'] as const;

export default function ChannelEditWindow({ params }: WindowProps) {
  const { active } = useStore(connections);
  const server = serverById(params.get('connectionId') ?? '') ?? active;
  const parent = (params.get('parentChannelId') ?? '').replace(/^0$/, '');
  const [form, setForm] = useState<ChannelForm>({ name: '', channelType: 'temporary', codecQuality: 6 });

  const field = (label: string, input: ReactNode) => (
    <label className="field">
      <span>{label}</span>
      {input}
    </label>
  );
  const text = (key: 'name' | 'topic' | 'password', more: object = {}) => (
    <input
      type={key === 'password' ? 'password' : 'text'}
      value={form[key] ?? ''}
      onChange={(event) => setForm({ ...form, [key]: event.target.value || undefined })}
      {...more}
    />
  );

  const above = server?.tree.get(parent || rootId);
  const siblings =
    above && 'children' in above ? above.children.flatMap((id) => server?.tree.channel(id) ?? []) : [];
  return (
    <FormWindow
      title={t('channelEdit.createTitle')}
      action={t('channelEdit.create')}
      isReady={Boolean(form.name && server)}
      submit={() =>
        request('connection:create-channel', {
          orderAfterChannelId: siblings.at(-1)?.id,
          ...form,
          parentChannelId: parent || '0',
          connectionId: server?.id,
        })
      }
    >
      {parent && above && <p className="hint">{t('channelEdit.below', { name: above.name })}</p>}
      <div className="channel-fields">
        {field(t('channelEdit.name'), text('name', { required: true, autoFocus: true, maxLength: 40 }))}
        {field(t('channelEdit.topic'), text('topic', { maxLength: 255 }))}
        {field(t('channelEdit.password'), text('password', { placeholder: t('channelEdit.noPassword') }))}
        {field(
          t('channelEdit.type'),
          <select
            value={form.channelType}
            onChange={(event) =>
              setForm({ ...form, channelType: event.target.value as (typeof types)[number] })
            }
          >
            {types.map((type) => (
              <option key={type} value={type}>
                {t(`channelEdit.type.${type}`)}
              </option>
            ))}
          </select>,
        )}
        {field(
          t('channelEdit.maxClients'),
          <input
            type="number"
            min={1}
            placeholder={t('channelEdit.unlimited')}
            onChange={({ target }) =>
              setForm({ ...form, maxClients: target.value ? target.valueAsNumber : 'unlimited' })
            }
          />,
        )}
        {field(
          t('channelEdit.position'),
          <select
            value={form.orderAfterChannelId ?? siblings.at(-1)?.id ?? ''}
            onChange={(event) => setForm({ ...form, orderAfterChannelId: event.target.value })}
          >
            <option value="">{t('channelEdit.first')}</option>
            {siblings.map(({ id, name }) => (
              <option key={id} value={id}>
                {id === siblings.at(-1)?.id ? t('channelEdit.last') : t('channelEdit.after', { name })}
              </option>
            ))}
          </select>,
        )}
      </div>
      {field(
        t('channelEdit.description'),
        <textarea
          rows={3}
          value={form.description ?? ''}
          onChange={(event) => setForm({ ...form, description: event.target.value || undefined })}
        />,
      )}
    </FormWindow>
  );
}
