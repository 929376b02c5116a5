import type { PermissionSource } from '../../backend/permissions';

// The sources of a person's permissions: server groups, the person, the channel, the channel group, and the
// person in this channel. If several sources set the same permission, the last of them in this list decides.
// The server identifies each source by its index in this list.
export const sourceKinds = ['server-group', 'client', 'channel', 'channel-group', 'client-channel'] as const;
export type SourceKind = (typeof sourceKinds)[number];

export interface Source {
  kind: SourceKind;
  groupId: number; // 0 = the source is no group
  value: number;
  negated: boolean;
  skip: boolean;
}

export interface Effective {
  value: number;
  from: Source; // the source that decides
  all: Source[]; // in the order of `sourceKinds`
}

const sourceOf = ({ type, id1, id2, value, negated, skip }: PermissionSource): Source | null => {
  const kind = sourceKinds[type];
  const groupId = kind === 'server-group' ? id1 : kind === 'channel-group' ? id2 : 0;
  return kind ? { kind, groupId, value: value ?? 0, negated, skip } : null;
};

// Combines the values that several server groups set for the same permission: the highest value wins. But if
// some values are marked as negated, only those count, and the lowest of them wins.
function ofGroups(groups: Source[]): Source | undefined {
  const negated = groups.filter((group) => group.negated);
  const [first, ...others] = negated.length > 0 ? negated : groups;
  const wins = (a: Source, b: Source) => (a.negated ? a.value < b.value : a.value > b.value);
  return first && others.reduce((best, each) => (wins(each, best) ? each : best), first);
}

function decide(all: Source[]): Source {
  const of = (kind: SourceKind) => all.filter((each) => each.kind === kind);
  const groups = of('server-group');
  const [own] = of('client');
  const isFinal = own ? own.skip : groups.some(({ skip }) => skip);
  const [inChannel] = [...of('channel-group'), ...of('channel')];
  return of('client-channel')[0] ?? (isFinal ? undefined : inChannel) ?? own ?? ofGroups(groups) ?? all[0]!;
}

// The permissions that a person has in effect, by permission id.
export function effectiveValues(overview: PermissionSource[]): Map<number, Effective> {
  const sources = new Map<number, Source[]>();
  for (const entry of overview) {
    const source = entry.granted ? null : sourceOf(entry);
    if (source) sources.set(entry.permissionId, [...(sources.get(entry.permissionId) ?? []), source]);
  }
  return new Map(
    [...sources].map(([id, all]) => {
      all.sort((a, b) => sourceKinds.indexOf(a.kind) - sourceKinds.indexOf(b.kind));
      const from = decide(all);
      return [id, { value: from.value, from, all }];
    }),
  );
}
