import { useState } from 'react';
import { request } from '../../backend/backend';
import { FormWindow } from '../../components/FormWindow';
import type { WindowProps } from '../../features/feature';
import { rootId } from '../../stores/channelTree';
import { changesBetween } from '../../stores/editing';
import { connections, serverById } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { type ChannelFields, ChannelFieldGroups } from './ChannelFieldGroups';

const still = new Store(0);

const usual: ChannelFields = {
  name: '',
  topic: '',
  description: '',
  phoneticName: '',
  iconId: 0,
  channelType: 'temporary',
  isDefault: false,
  orderAfterChannelId: '',
  neededTalkPower: 0,
  codec: 4,
  codecQuality: 6,
  encrypted: false,
  deleteDelay: 0,
  maxClients: 'unlimited',
  maxFamilyClients: 'inherited',
};

export function CreateChannel({ params }: WindowProps) {
  const { active } = useStore(connections);
  const server = serverById(params.get('connectionId') ?? '') ?? active;
  const parent = (params.get('parentChannelId') ?? '').replace(/^0$/, '');
  const [form, setForm] = useState(usual);
  const [place, setPlace] = useState<string>();

  useStore(server?.tree.shape ?? still);
  const above = server?.tree.get(parent || rootId);
  const siblings =
    above && 'children' in above ? above.children.flatMap((id) => server?.tree.channel(id) ?? []) : [];
  const orderAfterChannelId = place ?? siblings.at(-1)?.id ?? '';
  return (
    <FormWindow
      title={t('channelEdit.createTitle')}
      action={t('channelEdit.create')}
      isReady={Boolean(form.name && server)}
      submit={() =>
        request('connection:create-channel', {
          channelType: usual.channelType,
          codecQuality: usual.codecQuality,
          ...changesBetween(usual, form),
          orderAfterChannelId,
          parentChannelId: parent || '0',
          connectionId: server?.id,
        })
      }
    >
      {parent && above && <p className="hint">{t('channelEdit.below', { name: above.name })}</p>}
      <ChannelFieldGroups
        form={{ ...form, orderAfterChannelId }}
        siblings={siblings}
        connectionId={server?.id ?? ''}
        change={({ orderAfterChannelId, ...part }) => {
          if (orderAfterChannelId !== undefined) setPlace(orderAfterChannelId);
          setForm({ ...form, ...part });
        }}
      />
    </FormWindow>
  );
}
