export interface PublicServer {
  name: string;
  address: string; // with the port, if the list names one
  people: number | null; // null = the list does not say
  most: number | null;
}

type Item = Record<string, unknown>;

const isItem = (value: unknown): value is Item => typeof value === 'object' && value !== null;

// Returns the first property in `names` that contains text. Public server lists use different names for the
// same property, for example "address" or "host".
const textOf = (item: Item, ...names: string[]): string =>
  names
    .map((name) => item[name])
    .map((value) => (typeof value === 'string' ? value.trim() : ''))
    .find(Boolean) ?? '';

function numberOf(item: Item, ...names: string[]): number | null {
  for (const name of names) {
    const value = item[name];
    const number = typeof value === 'string' && value.trim() ? Number(value) : value;
    if (typeof number === 'number' && Number.isInteger(number) && number >= 0) return number;
  }
  return null;
}

function withPort(host: string, port: number | null): string {
  if (!host || !port || /^([^:]+|\[.+\]):\d+$/.test(host)) return host;
  return host.includes(':') && !host.startsWith('[') ? `[${host}]:${port}` : `${host}:${port}`;
}

function readServer(item: Item): PublicServer {
  const address = withPort(textOf(item, 'address', 'host'), numberOf(item, 'port', 'virtualserver_port'));
  return {
    name: textOf(item, 'name', 'label', 'nickname', 'virtualserver_name') || address,
    address,
    people: numberOf(item, 'currentClients', 'virtualserver_clientsonline'),
    most: numberOf(item, 'maxClients', 'virtualserver_maxclients'),
  };
}

// Reads the answer of the service that lists public servers: {"ok": true, "servers": [...]}. Returns null if
// the answer contains no list.
export function readPublicServers(answer: unknown): PublicServer[] | null {
  if (!isItem(answer) || answer.ok === false || !Array.isArray(answer.servers)) return null;
  const servers = answer.servers.filter(isItem).map(readServer);
  // Each address is listed only once.
  return [...new Map(servers.filter(({ address }) => address).map((each) => [each.address, each])).values()];
}
