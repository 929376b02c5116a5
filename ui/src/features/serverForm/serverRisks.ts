import type { ServerForm } from '../../backend/info';
import type { GroupTarget } from '../../backend/permissions';
import type { Server } from '../../stores/servers';
import { t } from '../../texts';
import { askAnyway } from '../permissions/askAnyway';
import { readGroups } from '../permissions/groups';
import { permissionsOf, riskOfGroup } from '../permissions/guestPower';

// Warnings about settings that nobody wants for their server, but that one wrong click or digit can cause.

async function groupRisk(server: Server, target: GroupTarget, groupId?: number): Promise<string[]> {
  if (!groupId) return [];
  const permissions = await permissionsOf(server, target, groupId);
  if (!riskOfGroup('', permissions)) return [];
  const group = (await readGroups(server.id, target)).find(({ id }) => id === groupId);
  return [riskOfGroup(group?.name ?? String(groupId), permissions)!];
}

function placesRisk(server: Server, places?: number): string[] {
  // The number of people online. The channel tree may not show everybody, and the server's own count may be
  // outdated. Both numbers may be too low, so the larger one is used.
  const people = Math.max(server.tree.clients().length, server.status.get().info?.currentClients ?? 0);
  return places !== undefined && places < people ? [t('serverEdit.riskOfPlaces', { people, places })] : [];
}

const onlyMessage = 3; // the mode in which visitors only read the host message and then have to leave

// Warns about changes that would keep people from entering the server. `form` has the values after the
// changes.
export function entranceRisks(form: ServerForm, changes: Partial<ServerForm>): string[] {
  const { virtualserver_maxclients: places, virtualserver_reserved_slots: reserved } = form;
  const areNew = 'virtualserver_maxclients' in changes || 'virtualserver_reserved_slots' in changes;
  return [
    ...(changes.virtualserver_hostmessage_mode === onlyMessage ? [t('serverEdit.riskOfMessage')] : []),
    ...(areNew && reserved > 0 && reserved >= places ? [t('serverEdit.riskOfReserved')] : []),
  ];
}

// Asks before a risky change to the server. False = the user cancelled.
export async function mayChangeServer(
  server: Server,
  form: ServerForm,
  changes: Partial<ServerForm>,
): Promise<boolean> {
  const risks = [
    placesRisk(server, changes.virtualserver_maxclients),
    entranceRisks(form, changes),
    await groupRisk(server, 'server', changes.virtualserver_default_server_group),
    await groupRisk(server, 'channel', changes.virtualserver_default_channel_group),
  ].flat();
  return risks.length === 0 || askAnyway(t('serverEdit.riskTitle'), risks.join('\n'));
}
