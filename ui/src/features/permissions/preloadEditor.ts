import type { GroupTarget } from '../../backend/permissions';
import { startServers } from '../../stores/servers';
import { firstGroup, groupsOf } from './groups';
import { preloadValues } from './values';

// Preloads the permissions of the group that the editor will show first, while the editor's code is still
// loading.
export function preloadEditor(params: URLSearchParams): void {
  startServers();
  const connectionId = params.get('connectionId');
  const kind = params.get('tab') ?? 'server-group';
  if (!connectionId || (kind !== 'server-group' && kind !== 'channel-group')) return;
  const groups = groupsOf(connectionId, kind.replace('-group', '') as GroupTarget);
  const ask = () => {
    const first = firstGroup(groups.get(), kind, params);
    if (first) preloadValues(connectionId, { kind, groupId: first.id });
  };
  if (groups.get()) return ask(); // the groups are already loaded if the editor was open before
  const stop = groups.subscribe(() => {
    stop();
    ask();
  });
}
