import { openDialogWindow } from '../../actions/windows';
import type { ClientNode } from '../../backend/tree';
import type { Server } from '../../stores/servers';

type View = 'ban-list' | 'client-db' | 'privilege-keys' | 'privilege-key-use' | 'query-manage' | 'admin-tool';
export type Mode =
  | 'inbox'
  | 'serverLog'
  | 'complaints'
  | 'tempPasswords'
  | 'complaintForm'
  | 'permissionOverview'
  | 'offlineMessageForm';

export const openAdmin = (server: Server, view: View, params: Record<string, string | number> = {}): void =>
  openDialogWindow(view, { connectionId: server.id, ...params });

export const openTool = (server: Server, mode: Mode, params: Record<string, string | number> = {}): void =>
  openAdmin(server, 'admin-tool', { mode, ...params });

// Somebody whom the server knows, online or not.
export interface Person {
  uid: string;
  name: string;
}

export const peopleFrom = (clients: ClientNode[]): Person[] =>
  clients.flatMap(({ meta: { uid, nickname } }) => (uid ? [{ uid, name: nickname }] : []));

export const openAbout = (
  server: Server,
  mode: 'complaintForm' | 'permissionOverview' | 'offlineMessageForm',
  people: Person[],
  more: Record<string, string> = {},
): void => openTool(server, mode, { people: JSON.stringify(people), ...more });

export function peopleOf(params: URLSearchParams): Person[] {
  try {
    const people: unknown = JSON.parse(params.get('people') ?? '[]');
    return Array.isArray(people)
      ? people.filter(
          (each): each is Person => typeof each?.uid === 'string' && typeof each.name === 'string',
        )
      : [];
  } catch {
    return [];
  }
}
