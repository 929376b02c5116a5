import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';
import * as world from '../../dev/world';

test('a menu that stays open gives nobody the right to talk on the next server in the same tab', async () => {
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

test('Enter sets a user whom another server hears away on all servers, and they come back on all at once', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true, documentElement: {} });
  async function openWindow() {
    vi.resetModules();
    const own = await import('./own');
    const { connections, startServers } = await import('../stores/servers');
    startServers();
    await (await import('../stores/settings')).startSettings();
    await vi.waitFor(() => expect(connections.get().active?.tree.self.get()).toBeTruthy());
    return { own, connections, server: connections.get().active! };
  }
  const tree = await openWindow();
  const { own, connections, server } = await openWindow();
  const { t } = await import('../texts');
  const { dialogs } = await import('../stores/dialogs');
  const { voice } = await import('../stores/voice');
  const lines = () =>
    own.ownEntries(server).flatMap((entry) => (typeof entry === 'object' ? [entry.label] : []));
  const tabsAway = () => connections.get().list.filter(({ away }) => away).length;
  for (const [micElsewhereActive, count, way] of [
    [true, 2, 'away.backEverywhere'],
    [false, 1, 'away.menu'],
  ] as const) {
    voice.set({ ...world.voiceState, micElsewhereActive });
    own.askAway(server);
    await dialogs
      .get()
      .at(-1)!
      .buttons.find(({ kind }) => kind === 'primary')!.run!('');
    await vi.waitFor(() => expect(tabsAway()).toBe(count));
    expect(lines()).toEqual([t(way), t('commander.menu')]);
    tree.own.comeBack(tree.server);
    await vi.waitFor(() => expect(tabsAway()).toBe(0));
  }
});
