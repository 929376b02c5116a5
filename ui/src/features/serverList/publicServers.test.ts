import { expect, test } from 'vitest';
import { readPublicServers } from './publicServers';

test('public servers are read whatever the members of the list are called', () => {
  const servers = [
    { name: ' Harbour ', address: 'harbour.example:9987', port: 1, currentClients: 3, maxClients: '32' },
    {
      virtualserver_name: 'Mill',
      host: 'mill.example',
      virtualserver_port: '9988',
      virtualserver_clientsonline: 0,
    },
    { label: 7, host: '2001:db8::1', port: 9987, currentClients: -1, maxClients: 'many' },
    { name: 'Mill', address: 'mill.example:9988', maxClients: 64 },
    { name: 'nowhere' },
    null,
  ];
  expect(readPublicServers({ ok: true, servers })).toEqual([
    { name: 'Harbour', address: 'harbour.example:9987', people: 3, most: 32 },
    { name: 'Mill', address: 'mill.example:9988', people: null, most: 64 },
    { name: '[2001:db8::1]:9987', address: '[2001:db8::1]:9987', people: null, most: null },
  ]);
  expect(readPublicServers({ servers: [] })).toEqual([]);
  for (const nothing of [null, 'x', [], {}, { servers: {} }, { ok: false, servers: [] }])
    expect(readPublicServers(nothing)).toBeNull();
});
