import { request } from '../../backend/backend';
import { FormWindow } from '../../components/FormWindow';
import { useOnServer } from '../../components/ServerWindow';
import { Unread, useEditing } from '../../components/useEditing';
import type { ChannelDetails } from '../../backend/info';
import type { WindowProps } from '../feature';
import { t } from '../../texts';
import { type ChannelFields, ChannelFieldGroups, describeField } from './ChannelFieldGroups';

export function EditChannel({ params }: WindowProps) {
  const on = useOnServer(params);
  const of = () => ({ ...on(), channelId: params.get('channelId') ?? '' });
  const editing = useEditing<ChannelFields & ChannelDetails>(
    async () => {
      const details = await request('connection:get-channel-edit-details', { ...of(), refresh: true });
      return { ...details, wasDefault: details.isDefault, wasKept: details.channelType !== 'temporary' };
    },
    describeField,
    ['password', 'passwordSet'],
  );
  const { form } = editing;
  return (
    <FormWindow
      title={t('channelEdit.editTitle', { name: params.get('name') ?? form?.name ?? '' })}
      action={t('common.save')}
      busyAction={t('common.saving')}
      isReady={Boolean(form?.name.trim()) && editing.isChanged}
      isChanged={editing.isChanged}
      submit={() => editing.save((changes) => request('connection:edit-channel', { ...changes, ...of() }))}
    >
      {form ? (
        <ChannelFieldGroups
          form={form}
          siblings={form.siblings.map(({ channelId, name }) => ({ id: channelId, name }))}
          connectionId={params.get('connectionId') ?? ''}
          change={editing.change}
        />
      ) : (
        <Unread editing={editing} />
      )}
    </FormWindow>
  );
}
