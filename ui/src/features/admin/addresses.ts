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

// Finds the user's own logins among these people. They may be other tabs with other identities. A ban by
// hardware ID would hit them all, because they have the same one.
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

// Finds people with the user's own IP address, because a ban of that address would also ban the user. The
// server does not know the current address of a login whose connection is dead. So the last stored address is
// checked, too: the login may be the user's own.
export async function findOwnAddress(
  server: Server,
  people: ClientNode[],
  found: (person: ClientNode) => void,
): Promise<void> {
  const own = await ownAddress(server);
  if (!own) return;
  const known = new Set<ClientNode>();
  const look = (addressAt: typeof addressOf) => async (person: ClientNode) => {
    if ((await addressAt(server, person).catch(() => '')) !== own || known.has(person)) return;
    known.add(person);
    found(person);
  };
  await Promise.all([lastAddressOf, addressOf].flatMap((addressAt) => people.map(look(addressAt))));
}

const isHitByName = (pattern: string, name: string): boolean => {
  if (patternText(pattern) === name) return true;
  // Other people's patterns may take forever to match. So only patterns without special characters are tested
  // here.
  return /^[\p{L}\p{N}_ -]+$/u.test(pattern) && name.includes(pattern);
};

// Finds other bans that still apply to the same people after the bans in `lifted` were removed. For example,
// two banned people may share an IP address. There is only one ban for it, among the bans of the first
// person. It still applies to the second person after their own bans were removed.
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
