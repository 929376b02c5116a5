import { expect, test, vi } from 'vitest';
import { type PlayedBackend, playBackend } from '../../dev/playedBackend';

let backend: PlayedBackend;

async function start() {
  vi.resetModules();
  backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  const servers = await import('./servers');
  servers.startServers();
  await vi.waitFor(() => expect(servers.connections.get().active?.tree.self.get()?.name).toBe('Mira'));
  return servers;
}

test('a page that comes later knows the servers and follows them', async () => {
  const { connections, serverById, activateServer } = await start();
  backend.emit('connection:on-state-changed', { connectionId: 'c2', state: 'reconnecting' });
  backend.emit('connection:on-talking-changed', {
    connectionId: 'c1',
    clientId: 1,
    talking: true,
    whispering: false,
  });
  expect(serverById('c1')!.tree.self.get()!.flags).toContain('talking');
  expect(connections.get().list[1]!.state).toBe('reconnecting');
  await activateServer('c2');
  expect(connections.get().active).toBe(serverById('c2'));
});

test('a tab that goes to another server begins with empty conversations', async () => {
  const { connections, serverById } = await start();
  const [first, second] = connections.get().list;
  const change = (address: string) =>
    backend.emit('connection:on-connections-changed', {
      activeConnectionId: 'c1',
      connections: [{ ...first!, address }, second!],
    });
  const before = serverById('c1');
  change(first!.address);
  expect(serverById('c1')).toBe(before);
  change('elsewhere.example');
  expect(serverById('c1')).not.toBe(before);
  expect(connections.get().active).toBe(serverById('c1'));
});
