import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';
import * as world from '../../dev/world';

test('a menu that stays open gives nobody on the next server in its tab the right to speak', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door });
  vi.stubGlobal('document', { documentElement: {} });
  vi.stubGlobal('BroadcastChannel', class {});
  const { letTalk } = await import('./own');
  const { notices } = await import('../stores/dialogs');
  const { Server } = await import('../stores/servers');
  const before = new Server('c1', 'before.example', 'connected');
  before.tree.replace([world.server('S', [world.channel(1, 'Lobby', [world.client(2, 1, 'Ana', [])])])]);
  letTalk(before, before.tree.clients(), true);
  await vi.waitFor(() => expect(notices.get()).toMatchObject([{ isFailure: true }]));
  expect(backend.calls.map(({ channel }) => channel)).not.toContain('connection:set-client-talker');
});
