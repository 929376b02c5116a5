import { useState } from 'react';
import { showMade } from '../../actions/people';
import { request } from '../../backend/backend';
import { FormWindow } from '../../components/FormWindow';
import { useServer } from '../../components/ServerWindow';
import type { WindowProps } from '../feature';
import { rootId } from '../../stores/channelTree';
import { changesBetween } from '../../stores/editing';
import { useMay } from '../../stores/rights';
import { onServer } from '../../stores/servers';
import { changeSettings, settings } from '../../stores/settings';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { type ChannelFields, ChannelFieldGroups, channelTypes } from './ChannelFieldGroups';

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
  encrypted: true,
  deleteDelay: 0,
  maxClients: 'unlimited',
  maxFamilyClients: 'inherited',
};

const mayMake = {
  permanent: 'b_channel_create_permanent',
  'semi-permanent': 'b_channel_create_semi_permanent',
  temporary: 'b_channel_create_temporary',
};

export function CreateChannel({ params }: WindowProps) {
  const server = useServer(params);
  const may = useMay(server?.id ?? '');
  const parent = (params.get('parentChannelId') ?? '').replace(/^0$/, '');
  // The number of channels that the user has created in this window. It is the `key` of the form: after each
  // channel, React creates a new form, and its name field gets the focus.
  const [made, setMade] = useState(0);
  const [changed, setChanged] = useState<Partial<ChannelFields>>({});
  // After "Create and add another", the next channel starts with these settings of the previous one.
  const [before, setBefore] = useState<Partial<ChannelFields>>({});
  const { channelLifetime } = useStore(settings);
  const types = channelTypes.filter((type) => may(mayMake[type]));
  const channelType =
    types.find((type) => type === channelLifetime) ?? types.find((type) => type === 'temporary') ?? types[0];
  const form = { ...usual, ...(channelType && { channelType }), ...before, ...changed };
  // Some users may create channels but not choose all settings. For them, only the changed settings are sent,
  // or the server would refuse the channel.
  const isWhole = may('b_channel_modify_settings');
  // The position that the user has chosen for the new channel. `after` is the id of the channel above it.
  // After "Create and add another", the next channel comes below the one that was just created. `below` is
  // the name of that channel.
  const [place, setPlace] = useState<{ after: string; below?: string }>();

  useStore(server?.tree.shape ?? still);
  const above = server?.tree.get(parent || rootId);
  const siblings =
    above && 'children' in above ? above.children.flatMap((id) => server?.tree.channel(id) ?? []) : [];
  const last = place ? siblings.find(({ meta }) => meta.rawName === place.below) : siblings.at(-1);
  const orderAfterChannelId = last?.id ?? place?.after ?? '';
  return (
    <FormWindow
      title={t('channelEdit.createTitle')}
      action={t('channelEdit.create')}
      isReady={Boolean(form.name && server)}
      isChanged={Object.keys(changed).length > 0}
      submit={async () => {
        const { codecQuality, codec, encrypted, maxClients, maxFamilyClients } = form;
        await request('connection:create-channel', {
          codecQuality,
          ...(isWhole && { codec, encrypted, maxClients, maxFamilyClients }),
          ...changesBetween(usual, form),
          channelType: form.channelType,
          orderAfterChannelId,
          parentChannelId: parent || '0',
          ...onServer(server!),
        });
        if (server) showMade(server.id, parent || rootId, form.name.trim());
        if (changed.channelType) changeSettings({ channelLifetime: changed.channelType });
      }}
      another={
        // "Create and add another" makes no sense for temporary channels. The user enters each new channel,
        // and the server deletes the previous one because it is empty.
        form.channelType === 'temporary'
          ? undefined
          : {
              action: t('channelEdit.createAnother'),
              begin() {
                // The password is not taken over: the user would not see it, and it would lock the next
                // channel, too.
                const { name, description, phoneticName, isDefault, password, ...alike } = form;
                setBefore(alike);
                setChanged({});
                setMade(made + 1);
                if (place) setPlace({ ...place, below: name });
              },
            }
      }
    >
      {parent && above && <p className="hint">{t('channelEdit.below', { name: above.name })}</p>}
      <ChannelFieldGroups
        key={made}
        form={{ ...form, orderAfterChannelId }}
        siblings={siblings}
        connectionId={server?.id ?? ''}
        types={types}
        isRestDecided={!isWhole}
        change={({ orderAfterChannelId, ...part }) => {
          if (orderAfterChannelId !== undefined) setPlace({ after: orderAfterChannelId });
          setChanged({ ...changed, ...part });
        }}
      />
    </FormWindow>
  );
}
