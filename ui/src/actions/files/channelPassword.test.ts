import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import { voiceState } from '../../../dev/world';

test('a channel password is asked for once, and never sent to another server in the same tab', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  const { connections, startServers } = await import('../../stores/servers');
  const { dialogs } = await import('../../stores/dialogs');
  const { channelPassword, withPassword } = await import('./channelPassword');
  startServers();
  await vi.waitFor(() => expect(connections.get().active).toBeTruthy());

  const open = withPassword({ connectionId: 'c1', channelId: 'ch-5', name: 'Board' }, async (password) => {
    if (password !== 'sesame') throw Object.assign(new Error('closed'), { kind: 'channel-password' });
    return 'open';
  });
  await vi.waitFor(() => expect(dialogs.get()).toHaveLength(1));
  await dialogs.get()[0]!.buttons[1]!.run!('sesame');
  expect(await open).toBe('open');
  expect(channelPassword('c1', 'ch-5')).toBe('sesame');

  const { list } = connections.get();
  backend.emit('connection:on-connections-changed', {
    activeConnectionId: 'c1',
    microphone: voiceState,
    connections: list.map((each) => ({ ...each, address: 'other.example' })),
  });
  expect(channelPassword('c1', 'ch-5')).toBe('');
});
