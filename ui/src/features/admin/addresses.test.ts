import { expect, test, vi } from 'vitest';
import type { ClientConnectionInfo } from '../../backend/info';
import type { ClientNode } from '../../backend/tree';
import { playBackend } from '../../../dev/playedBackend';
import type { KnownClient } from './channels';

test('the user’s own address is also found for a login whose connection is dead, with few requests', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  const { connections, startServers } = await import('../../stores/servers');
  const { findOwnAddress } = await import('./addresses');
  startServers();
  const server = await vi.waitFor(() => {
    const { active } = connections.get();
    expect(active?.tree.self.get()).toBeTruthy();
    return active!;
  });
  const [silent, other] = server.tree.clients().filter(({ meta }) => !meta.isSelf && meta.uid);
  const own = server.tree.self.get()!.meta.clid;
  const addressOf = (clientId: unknown) => (clientId === own ? '10.0.0.1:5000' : '10.0.0.2:5000');
  backend.answers['connection:get-client-connection-info'] = ({ clientId }) =>
    clientId === silent!.meta.clid
      ? new Promise(() => {})
      : ({ address: addressOf(clientId) } as ClientConnectionInfo);
  backend.answers['connection:find-client-db'] = ({ pattern }) => [
    { uniqueId: pattern, lastIp: '10.0.0.1' } as KnownClient,
  ];
  backend.calls.length = 0;
  const found: string[] = [];
  void findOwnAddress(server, [silent!, ...Array<ClientNode>(19).fill(other!)], ({ id }) => found.push(id));
  await vi.waitFor(() => expect(found).toEqual([silent!.id]), 2000);
  expect(backend.calls).toHaveLength(1 + 20 + 1);
});
