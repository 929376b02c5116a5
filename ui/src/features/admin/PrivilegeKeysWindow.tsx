import './admin.css';
import { Copy, KeyRound, Pencil, Trash2 } from 'lucide-react';
import { useMemo } from 'react';
import { quietly, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { DataTable } from '../../components/DataTable';
import type { TableAction } from '../../components/tableActions';
import { Field } from '../../components/Fields';
import type { Column } from '../../components/tableRows';
import { openDialog, run, showNotice } from '../../stores/dialogs';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { t } from '../../texts';
import type { WindowProps } from '../feature';
import type { Group } from '../../backend/permissions';
import { standardGroup, withUniqueNames } from '../permissions/groups';
import { channelNumber, channelPicks } from '../permissions/channelPicks';
import { useMay } from '../../stores/rights';
import { askRemoval } from './askRemoval';
import type { PrivilegeKey, PrivilegeKeyAction } from './channels';
import { type Groups, useAllGroups } from './groups';
import { ServerWindow } from '../../components/ServerWindow';
import { useFreshList } from './useList';
import { momentText } from './words';

export default function PrivilegeKeysWindow({ params }: WindowProps) {
  return (
    <ServerWindow params={params} title={t('window.privilegeKeys')}>
      {(server) => <PrivilegeKeys server={server} />}
    </ServerWindow>
  );
}

const channelName = (server: Server, id: number): string =>
  server.tree.channel(`ch-${id}`)?.name ?? t('admin.number', { id });

function PrivilegeKeys({ server }: { server: Server }) {
  const may = useMay(server.id);
  const { rows, failure, reload } = useFreshList(server, (of) =>
    request('connection:list-privilege-keys', of),
  );
  const groups = useAllGroups(server);

  const columns = useMemo<Column<PrivilegeKey>[]>(() => {
    const groupName = ({ type, groupId }: PrivilegeKey) =>
      groups[type === 1 ? 'channel' : 'server'].find(({ id }) => id === groupId)?.name ??
      t('admin.number', { id: groupId });
    return [
      {
        title: t('privilegeKey.group'),
        width: 'minmax(120px, 1.5fr)',
        text: groupName,
      },
      {
        title: t('privilegeKey.channel'),
        width: 'minmax(80px, 1fr)',
        text: ({ type, channelId }) => (type === 1 ? channelName(server, channelId) : ''),
      },
      { title: t('client.description'), width: 'minmax(100px, 1.5fr)', text: (row) => row.description },
      {
        title: t('ban.since'),
        width: '120px',
        text: (row) => momentText(row.created ?? 0),
        order: (row) => row.created ?? 0,
      },
      { title: t('privilegeKey.key'), width: 'minmax(140px, 2fr)', text: (row) => row.token },
    ];
  }, [groups, server]);

  const copy = (token: string) =>
    run(navigator.clipboard.writeText(token).then(() => showNotice(t('privilegeKey.copied'))));
  const edit = async ({ token, description }: PrivilegeKey) => {
    const of = { ...onServer(server), token };
    // Older servers cannot list the groups and rights that a privilege key gives. Their keys give only one,
    // which the table already shows.
    const actions = await request('connection:get-privilege-key-actions', of).catch(() => []);
    const hasSeveral = actions.length > 1;
    const gone = new Store<number[]>([]);
    openDialog({
      title: t(hasSeveral ? 'common.edit' : 'privilegeKey.editTitle'),
      facts: [[t('privilegeKey.key'), token]],
      input: { label: t('client.description'), initial: description },
      content: hasSeveral && <KeyActions server={server} groups={groups} actions={actions} gone={gone} />,
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.save'),
          kind: 'primary',
          run: async (now) => {
            // The description of the key is only sent if the user has changed it. Otherwise it could
            // overwrite another user's change.
            const changes = { ...(now !== description && { description: now }), deleteActionIds: gone.get() };
            await request('connection:edit-privilege-key', { ...of, ...changes });
            quietly(reload());
          },
        },
      ],
    });
  };
  const remove = (keys: PrivilegeKey[]) =>
    askRemoval({
      items: keys,
      nameOf: ({ token }) => token,
      title: t(keys.length === 1 ? 'privilegeKey.deleteTitle' : 'privilegeKey.deleteManyTitle', {
        count: keys.length,
      }),
      facts: keys.map((key) => [columns[0]!.text(key), key.description || key.token]),
      remove: ({ token }) => request('connection:delete-privilege-key', { ...onServer(server), token }),
      after: reload,
    });

  const actions: TableAction<PrivilegeKey>[] = [
    {
      label: t('privilegeKey.create'),
      Icon: KeyRound,
      takes: 'nothing',
      needs: ['b_virtualserver_token_add'],
      run: () => run(askNewKey(server, groups, copy, () => quietly(reload()))),
    },
    {
      label: t('common.copy'),
      Icon: Copy,
      takes: 'one',
      isMain: true,
      run: ([key]) => key && copy(key.token),
    },
    {
      label: t('common.edit'),
      Icon: Pencil,
      takes: 'one',
      needs: ['b_virtualserver_token_add'],
      asks: true,
      run: ([key]) => key && run(edit(key)),
    },
    {
      label: t('common.delete'),
      Icon: Trash2,
      takes: 'some',
      isDanger: true,
      needs: ['b_virtualserver_token_delete'],
      run: remove,
    },
  ];
  return (
    <DataTable
      label={t('window.privilegeKeys')}
      rows={rows}
      failure={failure}
      reload={() => void reload()}
      idOf={({ token }) => token}
      columns={columns}
      actions={actions}
      empty={t('privilegeKey.none')}
      may={may}
    />
  );
}

interface KeyActionsProps {
  server: Server;
  groups: Groups;
  actions: PrivilegeKeyAction[];
  // the groups and rights that the user has removed from the key but not saved yet, by `actionId`
  gone: Store<number[]>;
}

// Lists all groups and rights that a privilege key gives. The table has room for only one.
function KeyActions({ server, groups, actions, gone }: KeyActionsProps) {
  const now = useStore(gone);
  const group = (kind: keyof Groups, id: number) =>
    groups[kind].find((each) => each.id === id)?.name ?? t('admin.number', { id });
  const textOf = ({ actionId, type, id1, id2, text }: PrivilegeKeyAction) =>
    type === 1
      ? t('overview.serverGroup', { name: group('server', id1) })
      : type === 3
        ? t('overview.channelGroup', { name: group('channel', id1), channel: channelName(server, id2) })
        : text || t('admin.number', { id: actionId });
  return (
    <fieldset className="checks">
      <legend>{t('privilegeKey.gives')}</legend>
      {actions.map((action) => (
        <label key={action.actionId} className="check">
          <input
            type="checkbox"
            checked={!now.includes(action.actionId)}
            onChange={({ target }) => {
              const others = now.filter((id) => id !== action.actionId);
              gone.set(target.checked ? others : [...others, action.actionId]);
            }}
          />
          {textOf(action)}
        </label>
      ))}
    </fieldset>
  );
}

interface NewKey {
  type: 0 | 1;
  groupId: number;
  channelId: number;
  description: string;
}

// Selects the groups that people can join. Servers also have template groups, and groups for query logins.
const forPeople = (groups: Group[]) => withUniqueNames(groups.filter(({ type }) => type === 1));

async function askNewKey(
  server: Server,
  all: Groups,
  copy: (token: string) => void,
  made: () => void,
): Promise<void> {
  // The default group is not offered for a privilege key, because everybody is in this group already.
  const offered = async (target: keyof Groups) => {
    const standard = await standardGroup(server, target);
    return forPeople(all[target]).filter(({ id }) => id !== standard);
  };
  const groups = { server: await offered('server'), channel: await offered('channel') };
  const wish = new Store<NewKey>({
    type: 0,
    groupId: 0,
    channelId: Number(server.tree.self.get()?.parentId.replace('ch-', '') ?? 0),
    description: '',
  });
  openDialog({
    title: t('privilegeKey.createTitle'),
    text: t('privilegeKey.createText'),
    content: <NewKeyFields server={server} groups={groups} wish={wish} />,
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('privilegeKey.createAction'),
        kind: 'primary',
        run: async () => {
          const { channelId, ...key } = wish.get();
          if (!key.groupId) throw new Error(t('channelGroups.choose'));
          const { token } = await request('connection:create-privilege-key', {
            ...onServer(server),
            ...key,
            ...(key.type === 1 && { channelId }),
          });
          const group = groups[key.type === 1 ? 'channel' : 'server'].find(({ id }) => id === key.groupId);
          made();
          openDialog({
            title: t('privilegeKey.created'),
            facts: [
              [t('privilegeKey.group'), group?.name ?? t('admin.number', { id: key.groupId })],
              [t('privilegeKey.key'), token],
            ],
            buttons: [
              { label: t('common.close') },
              { label: t('common.copy'), kind: 'primary', run: () => copy(token) },
            ],
          });
        },
      },
    ],
  });
}

function NewKeyFields({ server, groups, wish }: { server: Server; groups: Groups; wish: Store<NewKey> }) {
  const now = useStore(wish);
  const choices = [
    ...(now.groupId ? [] : [{ id: 0, name: '–' }]),
    ...groups[now.type === 1 ? 'channel' : 'server'],
  ];
  const choice = (
    label: string,
    value: number,
    options: { id: number; name: string }[],
    change: (id: number) => void,
  ) => (
    <div className="field">
      <span>{label}</span>
      <Choice
        label={label}
        value={String(value)}
        options={options.map(({ id, name }) => ({ value: String(id), label: name }))}
        onChange={(id) => change(Number(id))}
      />
    </div>
  );
  return (
    <>
      <div className="field">
        <span>{t('privilegeKey.kind')}</span>
        <Choice
          label={t('privilegeKey.kind')}
          value={now.type === 1 ? 'channel' : 'server'}
          options={[
            { value: 'server', label: t('privilegeKey.serverGroup') },
            { value: 'channel', label: t('privilegeKey.channelGroup') },
          ]}
          onChange={(kind) => wish.change({ type: kind === 'channel' ? 1 : 0, groupId: 0 })}
        />
      </div>
      {choice(t('privilegeKey.group'), now.groupId, choices, (groupId) => wish.change({ groupId }))}
      {now.type === 1 &&
        choice(
          t('privilegeKey.channel'),
          now.channelId,
          channelPicks(server, false).map(({ id, name }) => ({ id: channelNumber(id), name })),
          (channelId) => wish.change({ channelId }),
        )}
      <Field label={t('client.description')}>
        <input
          type="text"
          autoFocus
          value={now.description}
          onChange={({ target }) => wish.change({ description: target.value })}
        />
      </Field>
    </>
  );
}
