import { request } from '../../backend/backend';
import { MarkupEditor } from '../../components/markup/MarkupEditor';
import { FormWindow } from '../../components/FormWindow';
import { useOnServer } from '../../components/ServerWindow';
import { plainValue, Unread, useEditing } from '../../components/useEditing';
import { t } from '../../texts';
import type { WindowProps } from '../feature';

export default function DescriptionWindow({ params }: WindowProps) {
  const on = useOnServer(params);
  const of = () => ({ ...on(), channelId: params.get('channelId') ?? '' });
  const editing = useEditing(
    async () => {
      const { name, description } = await request('connection:get-channel-edit-details', {
        ...of(),
        refresh: true,
      });
      return { name, description };
    },
    (_, value) => [t('channelEdit.description'), plainValue(value)],
  );
  const { form, isChanged } = editing;
  return (
    <FormWindow
      title={form ? t('channelDescription.of', { name: form.name }) : t('channelDescription.title')}
      action={t('common.save')}
      busyAction={t('common.saving')}
      isReady={isChanged}
      isChanged={isChanged}
      submit={() => editing.save((changes) => request('connection:edit-channel', { ...changes, ...of() }))}
    >
      {form ? (
        <MarkupEditor
          label={t('channelEdit.description')}
          text={form.description}
          connectionId={params.get('connectionId') ?? undefined}
          autoFocus
          onChange={(description) => editing.change({ description })}
        />
      ) : (
        <Unread editing={editing} />
      )}
    </FormWindow>
  );
}
