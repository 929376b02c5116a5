import { Copy, Plus, Trash2 } from 'lucide-react';
import { useMemo, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { DataTable } from '../../components/DataTable';
import { Field } from '../../components/Fields';
import type { Column } from '../../components/tableRows';
import { openDialog, run, showNotice } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import { channelPicks } from '../permissions/channelPicks';
import type { ToolProps } from './tool';
import { askRemoval } from './askRemoval';
import type { TemporaryPassword } from './channels';
import { DurationField } from './DurationField';
import { useFreshList } from './useList';
import { momentText } from './words';

export function TemporaryPasswords({ server }: ToolProps) {
  const { rows, failure, reload } = useFreshList(server, (of) =>
    request('connection:list-temporary-server-passwords', of),
  );
  const [made, setMade] = useState('');
  const columns = useMemo<Column<TemporaryPassword>[]>(
    () => [
      {
        title: t('password.label'),
        width: 'minmax(110px, 1.5fr)',
        text: (row) => row.password,
      },
      { title: t('client.description'), width: 'minmax(110px, 2fr)', text: (row) => row.description },
      { title: t('ban.until'), width: '120px', text: (row) => momentText(row.end), order: (row) => row.end },
      {
        title: t('connect.channel'),
        width: 'minmax(80px, 1fr)',
        text: ({ channelId }) => (channelId ? (server.tree.channel(`ch-${channelId}`)?.name ?? '') : ''),
      },
      { title: t('ban.invoker'), width: 'minmax(80px, 1fr)', text: (row) => row.creatorName },
    ],
    [server],
  );
  return (
    <DataTable
      label={t('adminTools.tempPasswords')}
      rows={rows}
      failure={failure}
      reload={() => void reload()}
      idOf={({ password }) => password}
      made={made}
      columns={columns}
      actions={[
        {
          label: t('password.add'),
          Icon: Plus,
          takes: 'nothing',
          run: () =>
            run(
              askPassword(server, (password) => {
                setMade(password);
                quietly(reload());
              }),
            ),
        },
        {
          label: t('common.copy'),
          Icon: Copy,
          takes: 'one',
          isMain: true,
          run: ([row]) =>
            row &&
            run(navigator.clipboard.writeText(row.password).then(() => showNotice(t('password.copied')))),
        },
        {
          label: t('common.delete'),
          Icon: Trash2,
          takes: 'some',
          isDanger: true,
          run: (passwords) =>
            askRemoval({
              items: passwords,
              nameOf: ({ password }) => password,
              title:
                passwords.length === 1
                  ? t('password.deleteTitle', { name: passwords[0]!.password })
                  : t('password.deleteManyTitle', { count: passwords.length }),
              text: t('password.deleteText'),
              remove: ({ password }) =>
                request('connection:delete-temporary-server-password', { ...onServer(server), password }),
              after: reload,
            }),
        },
      ]}
      empty={t('password.none')}
    />
  );
}

// A random password that is short enough to be said aloud, without letters that look or sound alike.
function freshPassword(): string {
  const letters = 'abcdefhkmnpqrstuwxyz2345789';
  return [...crypto.getRandomValues(new Uint32Array(10))]
    .map((each) => letters[each % letters.length])
    .join('');
}

interface NewPassword {
  password: string;
  description: string;
  durationSeconds: number;
  channelId: number;
  channelPassword: string;
}

async function askPassword(server: Server, made: (password: string) => void): Promise<void> {
  const form = await request('connection:get-editable-server-properties', onServer(server)).catch(() => null);
  const wish = new Store<NewPassword>({
    password: freshPassword(),
    description: '',
    durationSeconds: 86_400,
    channelId: 0,
    channelPassword: '',
  });
  openDialog({
    title: t('password.createTitle'),
    text: form?.virtualserver_flag_password === false ? t('password.opensNothing') : undefined,
    content: <PasswordFields server={server} wish={wish} />,
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('password.create'),
        kind: 'primary',
        run: async () => {
          await request('connection:create-temporary-server-password', {
            ...onServer(server),
            ...wish.get(),
          });
          made(wish.get().password);
        },
      },
    ],
  });
}

function PasswordFields({ server, wish }: { server: Server; wish: Store<NewPassword> }) {
  const now = useStore(wish);
  const channels = channelPicks(server, false);
  const text = (name: 'password' | 'description' | 'channelPassword', required = false) => (
    <input
      type="text"
      autoFocus={name === 'description'} // the password field already contains a random password
      value={now[name]}
      required={required}
      spellCheck={name === 'description'}
      data-secret={name === 'description' ? undefined : true}
      onChange={({ target }) => wish.change({ [name]: target.value })}
    />
  );
  return (
    <>
      <Field label={t('password.label')}>{text('password', true)}</Field>
      <DurationField
        seconds={now.durationSeconds}
        onChange={(durationSeconds) => wish.change({ durationSeconds })}
      />
      <Field label={t('client.description')}>{text('description')}</Field>
      <div className="field">
        <span>{t('password.channel')}</span>
        <Choice
          label={t('password.channel')}
          value={String(now.channelId)}
          options={[
            { value: '0', label: t('password.anyChannel') },
            ...channels.map(({ id, name }) => ({ value: id.replace('ch-', ''), label: name })),
          ]}
          onChange={(id) => wish.change({ channelId: Number(id), channelPassword: '' })}
        />
      </div>
      {server.tree.channel(`ch-${now.channelId}`)?.flags.includes('password') && (
        <Field label={t('connect.channelPassword')}>{text('channelPassword')}</Field>
      )}
    </>
  );
}
