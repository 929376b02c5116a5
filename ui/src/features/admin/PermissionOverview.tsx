import { useEffect, useMemo, useState } from 'react';
import { quietly, request } from '../../backend/backend';
import { DataTable } from '../../components/DataTable';
import type { Column } from '../../components/tableRows';
import { onServer, type Server } from '../../stores/servers';
import { t } from '../../texts';
import { isSwitch, permissionTitle, valueText } from '../permissions/catalog';
import type { ToolProps } from './tool';
import type { PermissionInfo, PermissionSource } from '../../backend/permissions';
import { databaseIdOf, type Groups, useAllGroups } from './groups';
import { peopleOf, type Person } from './open';
import { useList } from './useList';

// Lists everything that gives a person a permission or takes it away, in the channel where this person is.
export function PermissionOverview({ server, params }: ToolProps) {
  const [person] = peopleOf(params);
  return person ? (
    <Overview server={server} person={person} />
  ) : (
    <p className="hint">{t('admin.nobodyChosen')}</p>
  );
}

function Overview({ server, person }: { server: Server; person: Person }) {
  const groups = useAllGroups(server);
  const [known, setKnown] = useState<ReadonlyMap<number, PermissionInfo>>(new Map());
  const { rows, failure, reload } = useList(server, async (of) =>
    request('connection:get-permission-overview', {
      ...of,
      clientDatabaseId: await databaseIdOf(server, person.uid),
      channelId: server.tree.clientByUid(person.uid)?.meta.cid,
    }),
  );
  useEffect(() => {
    quietly(
      request('permissions:get-catalog', onServer(server)).then(({ permissions }) =>
        setKnown(new Map(permissions.map((each) => [each.id, each]))),
      ),
    );
  }, [server]);

  const columns = useMemo<Column<PermissionSource>[]>(
    () => [
      {
        title: t('overview.permission'),
        width: 'minmax(200px, 2fr)',
        text: ({ permissionId, granted }) => {
          const permission = known.get(permissionId);
          const name = permission
            ? permissionTitle(permission.name, permission.description)
            : t('admin.number', { id: permissionId });
          return granted ? t('overview.grant', { name }) : name;
        },
      },
      {
        title: t('overview.value'),
        width: '70px',
        text: ({ permissionId, value, granted }) =>
          value === null
            ? '–'
            : valueText({ isSwitch: !granted && isSwitch(known.get(permissionId)?.name) }, value),
        order: ({ value }) => value ?? 0,
      },
      {
        title: t('overview.from'),
        width: 'minmax(160px, 1.5fr)',
        text: (row) => sourceText(server, groups, row),
      },
      {
        title: t('overview.flags'),
        width: 'minmax(90px, 1fr)',
        text: ({ negated, skip }) =>
          [...(negated ? [t('overview.negated')] : []), ...(skip ? [t('overview.skip')] : [])].join(', '),
      },
    ],
    [known, groups, server],
  );
  return (
    <div className="admin-view">
      <p>{t('overview.of', { name: person.name })}</p>
      <DataTable
        label={t('adminTools.permissionOverview')}
        rows={rows}
        failure={failure}
        reload={() => void reload()}
        idOf={({ type, id1, id2, permissionId, granted }) =>
          [type, id1, id2, permissionId, granted].join(' ')
        }
        columns={columns}
        sorting={{ column: 0, isDown: false }}
        empty={t('overview.none')}
      />
    </div>
  );
}

function sourceText(server: Server, groups: Groups, { type, id1, id2 }: PermissionSource): string {
  const group = (kind: keyof Groups, id: number) =>
    groups[kind].find((each) => each.id === id)?.name ?? t('admin.number', { id });
  const channel = (id: number) => server.tree.channel(`ch-${id}`)?.name ?? t('admin.number', { id });
  switch (type) {
    case 0:
      return t('overview.serverGroup', { name: group('server', id1) });
    case 1:
      return t('overview.person');
    case 2:
      return t('overview.channel', { name: channel(id1) });
    case 3:
      return t('overview.channelGroup', { name: group('channel', id2), channel: channel(id1) });
    default:
      return t('overview.personInChannel', { channel: channel(id1) });
  }
}
