import { Copy, Pencil, Plus, Shield, Trash2, Users } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { onEvent, quietly, request } from '../../backend/backend';
import { Choice } from '../../components/Choice';
import { useEscape } from '../../components/useEscape';
import { EmptyState } from '../../components/EmptyState';
import { openDialog, run } from '../../stores/dialogs';
import { isFirstRender } from '../../stores/firstRender';
import { onServer } from '../../stores/servers';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import type { Group, GroupTarget } from '../../backend/permissions';
import type { Editing } from './editing';
import { GroupIcon } from './GroupIcon';
import { firstGroup, isStandardGroup, readGroups, withUniqueNames, useGroups } from './groups';
import { IconCell } from './IconCell';
import { unset } from './values';
import { permissionsFor, useMay } from '../../stores/rights';
import { Members } from './Members';
import { Gone, PickList } from './PickList';
import { ValuesPane } from './ValuesPane';

interface GroupsPageProps {
  editing: Editing;
  target: GroupTarget;
}

export function GroupsPage({ editing, target }: GroupsPageProps) {
  const { server, pages, params } = editing;
  const kind = `${target}-group` as const;
  const values = pages[kind];
  const groups = useGroups(server.id, target);
  const show = ({ id: groupId, name }: Group) => values.show({ kind, groupId }, name);
  const showFirst = () => {
    // Selects the first group when the page opens. If the selected group is deleted later, no other group is
    // selected, because the user's next click would change the wrong group.
    const first = !values.held.get() && firstGroup(groups, kind, params);
    if (first) show(first);
  };
  // If the groups are already loaded, one of them is selected before the page is rendered.
  useState(showFirst);
  useEffect(showFirst, [groups]);
  // The id of the selected group. The list, the title and the permissions all use it, so that they never show
  // different groups.
  const id = useStore(values.held, (held) =>
    held && 'groupId' in held.subject ? held.subject.groupId : null,
  );
  const [showsMembers, setShowsMembers] = useState(false);
  useEscape(() => setShowsMembers(false), showsMembers);
  const group = groups?.find((each) => each.id === id);
  const name = useRef(values.held.get()?.name);
  if (group) name.current = group.name;
  const may = useMay(server.id);

  const isOpening = useStore(isFirstRender);
  const failure = useStore(values.held, (held) => held?.failure);
  useEffect(() => {
    if (isOpening) return;
    // Reloads the list of groups, now and whenever the window gets the focus. Another administrator may have
    // deleted a group, and the server sends no event for that. The permissions of a deleted group cannot be
    // loaded, so the list is also reloaded when `failure` changes.
    const read = () => quietly(readGroups(server.id, target, true));
    read();
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, [server, target, isOpening, failure]);
  useEffect(() => {
    // A new group is opened at once, because the user wants to set its permissions.
    const showNew = async (groupId: number | undefined) => {
      const made = (await readGroups(server.id, target)).find((each) => each.id === groupId);
      if (made) show(made);
    };
    return onEvent('permissions:on-groups-changed', ({ connectionId, target: where, reason, groupId }) => {
      const isNew = reason === 'create' || reason === 'copy';
      if (connectionId === server.id && where === target && isNew) quietly(showNew(groupId));
    });
  }, [server, target]);

  return (
    <>
      <div className="side-list">
        <PickList
          label={t(`permissions.page.${kind}`)}
          picks={withUniqueNames(groups ?? []).map((each) => ({
            id: String(each.id),
            name: each.name,
            icon: <GroupIcon connectionId={server.id} iconId={each.iconId} />,
            detail:
              each.type === 1
                ? undefined
                : t(each.type === 0 ? 'permissionGroup.template' : 'permissionGroup.query'),
          }))}
          chosen={String(id)}
          onPick={(picked) => show(groups!.find((each) => String(each.id) === picked)!)}
        />
        {may(`b_virtualserver_${target}group_create`) && (
          <div className="side-buttons">
            <button
              className="kq-btn"
              onClick={() =>
                run(request('app:open-permission-group-create-window', { connectionId: server.id, target }))
              }
            >
              <Plus size={15} />
              {t('permissionGroup.create')}
            </button>
          </div>
        )}
      </div>
      {groups && groups.length > 0 && !group && (id !== null || !firstGroup(groups, kind, params)) && (
        <Gone name={name.current} />
      )}
      {groups?.length === 0 && <EmptyState Icon={Users}>{t('permissions.noGroups')}</EmptyState>}
      {group && (
        <section className="editor" aria-label={group.name}>
          <GroupHead
            editing={editing}
            target={target}
            group={group}
            groups={groups!}
            showsMembers={showsMembers}
            toggleMembers={() => setShowsMembers(!showsMembers)}
          />
          {showsMembers && target === 'server' && may('b_virtualserver_servergroup_client_list') ? (
            <Members key={group.id} server={server} group={group} />
          ) : (
            <ValuesPane editing={editing} values={values} />
          )}
        </section>
      )}
    </>
  );
}

const iconPermission = 'i_icon_id';

interface GroupHeadProps extends GroupsPageProps {
  group: Group;
  groups: Group[];
  showsMembers: boolean;
  toggleMembers: () => void;
}

function GroupHead({ editing, target, group, groups, showsMembers, toggleMembers }: GroupHeadProps) {
  const { server } = editing;
  const of = () => ({ ...onServer(server), target });
  const { id: groupId, name } = group;

  function askCopy(source: Group): void {
    openDialog({
      title: t('permissions.copyTitle', { from: source.name, to: name }),
      text: t('permissions.copyText', { to: name }),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('permissions.copyConfirm'),
          kind: 'danger',
          run: () =>
            editing.pages[`${target}-group`].copyFrom({ kind: `${target}-group`, groupId: source.id }, () =>
              request('permissions:copy-values', {
                ...of(),
                sourceGroupId: source.id,
                targetGroupId: groupId,
              }),
            ),
        },
      ],
    });
  }
  async function askDelete(): Promise<void> {
    if (await isStandardGroup(server, target, groupId)) {
      openDialog({
        title: t('permissionGroup.isDefault', { name }),
        text: t('permissionGroup.isDefaultText'),
        buttons: [{ label: t('common.close'), kind: 'primary' }],
      });
      return;
    }
    const isOwn = target === 'server' && server.tree.self.get()?.meta.serverGroups.includes(String(groupId));
    openDialog({
      title: t('permissionGroup.deleteTitle', { name }),
      text: [t('permissionGroup.deleteText'), ...(isOwn ? [t('serverGroups.leaveText')] : [])].join('\n'),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('common.delete'),
          kind: 'danger',
          run: () => request('permissions:delete-group', { ...of(), groupId }),
        },
      ],
    });
  }
  function askDuplicate(): void {
    openDialog({
      title: t('permissionGroup.copyTitle', { name }),
      input: { label: t('permissionGroup.name'), required: true, maxLength: 30 },
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('permissionGroup.copy'),
          kind: 'primary',
          run: (input) => {
            const next = input.trim();
            if (groups.some((each) => each.name === next)) throw new Error(t('permissionGroup.taken'));
            return request('permissions:copy-group', {
              ...of(),
              sourceGroupId: groupId,
              name: next,
              type: group.type,
            });
          },
        },
      ],
    });
  }
  const rename = () =>
    run(
      request('app:open-permission-group-rename-window', { connectionId: server.id, target, groupId, name }),
    );
  const openIcons = () => {
    const values = editing.pages[`${target}-group`];
    const holder = values.held.get();
    const before = holder?.entries?.get(iconPermission) ?? unset;
    return async (value: number) => {
      if (holder)
        await values.change({ holder, permission: iconPermission, before, after: { ...before, value } });
      await readGroups(server.id, target);
    };
  };
  const others = withUniqueNames(groups).filter(({ id }) => id !== groupId);
  const may = useMay(server.id);
  const rights = `b_virtualserver_${target}group`;
  return (
    <header className="permission-head">
      {may(...permissionsFor.changePermissions) ? (
        <IconCell
          label={t('permissionGroup.icon')}
          connectionId={server.id}
          value={group.iconId}
          open={openIcons}
        />
      ) : (
        <GroupIcon connectionId={server.id} iconId={group.iconId} />
      )}
      <h2 title={name} dir="auto">
        {name}
      </h2>
      {target === 'server' && may(`${rights}_client_list`) && (
        <button className="kq-btn" onClick={toggleMembers}>
          {showsMembers ? <Shield size={15} /> : <Users size={15} />}
          {t(showsMembers ? 'permissions.windowTitle' : 'permissions.members')}
        </button>
      )}
      {others.length > 0 && may(...permissionsFor.changePermissions) && (
        <Choice
          label={t('permissions.copyFrom')}
          value=""
          options={[
            { value: '', label: t('permissions.copyFrom') },
            ...others.map((each) => ({ value: String(each.id), label: each.name })),
          ]}
          onChange={(picked) => {
            const source = others.find((each) => String(each.id) === picked);
            if (source) askCopy(source);
          }}
        />
      )}
      {(
        [
          [t('permissionGroup.rename'), Pencil, rename, 'i_group_modify_power'],
          [t('permissionGroup.copy'), Copy, askDuplicate, `${rights}_create`],
          [t('permissionGroup.delete'), Trash2, () => run(askDelete()), `${rights}_delete`],
        ] as const
      )
        .filter(([, , , right]) => may(right))
        .map(([label, Icon, act]) => (
          <button key={label} className="icon-btn" title={label} aria-label={label} onClick={act}>
            <Icon size={16} />
          </button>
        ))}
    </header>
  );
}
