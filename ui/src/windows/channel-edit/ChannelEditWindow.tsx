import './channelEdit.css';
import { type ReactNode, useState } from 'react';
import { request } from '../../backend/backend';
import type { ChannelForm } from '../../backend/connection';
import { Choice } from '../../components/Choice';
import { FormWindow } from '../../components/FormWindow';
import { rootId } from '../../stores/channelTree';
import { connections, serverById, startServers } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import type { WindowProps } from '../../features/feature';

startServers();

const still = new Store(0);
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

  useStore(server?.tree.shape ?? still);
  const above = server?.tree.get(parent || rootId);
  const siblings =
    above && 'children' in above ? above.children.flatMap((id) => server?.tree.channel(id) ?? []) : [];
  const last = siblings.at(-1)?.id;
  return (
    <FormWindow
      title={t('channelEdit.createTitle')}
      action={t('channelEdit.create')}
      isReady={Boolean(form.name && server)}
      submit={() =>
        request('connection:create-channel', {
          orderAfterChannelId: last,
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
        <div className="field">
          <span>{t('channelEdit.type')}</span>
          <Choice
            label={t('channelEdit.type')}
            value={form.channelType ?? 'temporary'}
            options={types.map((type) => ({ value: type, label: t(`channelEdit.type.${type}`) }))}
            onChange={(channelType) => setForm({ ...form, channelType })}
          />
        </div>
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
        <div className="field">
          <span>{t('channelEdit.position')}</span>
          <Choice
            label={t('channelEdit.position')}
            value={form.orderAfterChannelId ?? last ?? ''}
            options={[
              { value: '', label: t('channelEdit.first') },
              ...siblings.map(({ id, name }) => ({
                value: id,
                label: id === last ? t('channelEdit.last') : t('channelEdit.after', { name }),
              })),
            ]}
            onChange={(orderAfterChannelId) => setForm({ ...form, orderAfterChannelId })}
          />
        </div>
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
