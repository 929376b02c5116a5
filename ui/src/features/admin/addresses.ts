import { quietly, request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { connections, onServer, type Server, serverById } from '../../stores/servers';
import { type BanGroup, patternText } from './bans';
import type { KnownClient } from './channels';

// A person's IP address without the port, because the port changes with each login. '' if the user has no
// permission to see it.
async function addressOf(server: Server, { meta }: ClientNode): Promise<string> {
  const info = await request('connection:get-client-connection-info', {
    ...onServer(server),
    clientId: meta.clid,
  });
  return info?.address.replace(/:\d+$/, '') ?? '';
}

export async function ownAddress(server: Server): Promise<string> {
  const self = server.tree.self.get();
  return self ? addressOf(server, self) : '';
}

// Finds the user's own logins among these people. For example, another tab may be connected with another
// identity. A ban by hardware ID would hit all of these logins, because they have the same ID.
export function ownLogins(people: ClientNode[]): ClientNode[] {
  const own = connections.get().list.map(({ id }) => serverById(id)?.tree.self.get()?.meta.uid);
  return people.filter(({ meta }) => meta.uid && own.includes(meta.uid));
}

// The address from which a person last connected, as the server remembers it.
async function lastAddressOf(server: Server, { meta: { uid } }: ClientNode): Promise<string> {
  if (!uid) return '';
  const of = { ...onServer(server), pattern: uid, byUniqueId: true };
  const known = await request('connection:find-client-db', of);
  return known.find(({ uniqueId }) => uniqueId === uid)?.lastIp ?? '';
}

// A login whose connection is dead does not answer for seconds. After this time (in milliseconds) its stored
// address is used instead, because a ban does not wait long.
const patience = 1000;

// Finds the people among `people` who have the user's own IP address, because a ban of this address would
// also ban the user. If a person's present address is unknown, the last stored one is compared: after a lost
// connection, the server may still list the user's own old login, and does not know its current address.
// Nobody else's stored address is requested, because a server takes many requests at once for an attack.
export async function findOwnAddress(
  server: Server,
  people: ClientNode[],
  found: (person: ClientNode) => void,
): Promise<void> {
  const own = await ownAddress(server);
  if (!own) return;
  const look = async (person: ClientNode) => {
    const present = addressOf(server, person).catch(() => '');
    const soon = await Promise.race([present, new Promise<string>((go) => setTimeout(go, patience, ''))]);
    const known = soon || (await lastAddressOf(server, person).catch(() => ''));
    if (known === own || (await present) === own) found(person);
  };
  await Promise.all(people.map(look));
}

const isHitByName = (pattern: string, name: string): boolean => {
  if (patternText(pattern) === name) return true;
  // The pattern is a regular expression from another user, and some regular expressions take forever to
  // match. So it is never run. A pattern without special characters is searched for as plain text, and any
  // other pattern counts as not matching.
  return /^[\p{L}\p{N}_ -]+$/u.test(pattern) && name.includes(pattern);
};

// Finds the bans that still keep people out although the bans in `lifted` were removed. For example, two
// banned people share an IP address. The server has only one ban for this address, and lists it with the bans
// of the first person. If only the second person's bans are removed, the address is still banned.
export function stillBanned(all: BanGroup[], lifted: BanGroup[], people: KnownClient[]): BanGroup[] {
  const gone = lifted.flatMap(({ bans }) => bans);
  const uids = new Set([...gone.map(({ uid }) => uid), ...people.map(({ uniqueId }) => uniqueId)]);
  const addresses = new Set([...gone.map(({ ip }) => ip), ...people.map(({ lastIp }) => lastIp)]);
  const machines = new Set(gone.map(({ hwid }) => hwid));
  const liftedIds = new Set(lifted.map(({ id }) => id));
  return all.filter(
    (banning) =>
      !liftedIds.has(banning.id) &&
      banning.bans.some(
        ({ uid, ip, hwid, name }) =>
          (uid && uids.has(uid)) ||
          (ip && addresses.has(ip)) ||
          (hwid && machines.has(hwid)) ||
          (name && people.some(({ nickname }) => isHitByName(name, nickname))),
      ),
  );
}

// Looks up the people who are banned by their identity. If the user may not search the server's database, the
// result is empty.
export async function peopleBehind(server: Server, bannings: BanGroup[]): Promise<KnownClient[]> {
  const uids = new Set(bannings.flatMap(({ bans }) => bans.flatMap(({ uid }) => uid ?? [])));
  const people: KnownClient[] = [];
  for (const pattern of [...uids].slice(0, 20)) {
    const found = request('connection:find-client-db', { ...onServer(server), pattern, byUniqueId: true });
    quietly(found);
    people.push(...(await found.catch(() => [])).filter(({ uniqueId }) => uniqueId === pattern));
  }
  return people;
}
