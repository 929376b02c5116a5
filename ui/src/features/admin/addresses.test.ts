import { expect, test, vi } from 'vitest';
import type { ClientConnectionInfo } from '../../backend/info';
import { playBackend } from '../../../dev/playedBackend';
import type { KnownClient } from './channels';

test('the user’s own address is also found for a login whose connection is dead', async () => {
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
  const timeOut = () => Promise.reject(new Error('time-out'));
  backend.answers['connection:get-client-connection-info'] = ({ clientId }) =>
    clientId === own ? ({ address: '10.0.0.1:5000' } as ClientConnectionInfo) : timeOut();
  backend.answers['connection:find-client-db'] = ({ pattern }) => [
    { uniqueId: pattern, lastIp: pattern === silent!.meta.uid ? '10.0.0.1' : '10.0.0.2' } as KnownClient,
  ];
  const found: string[] = [];
  await findOwnAddress(server, [silent!, other!], ({ id }) => found.push(id));
  expect(found).toEqual([silent!.id]);
});
