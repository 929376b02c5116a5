import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';
import { voiceState } from '../../dev/world';
import type { ClientFlag } from '../backend/tree';

test('a user who gets the right to talk in their channel is told, unless they have just asked for it', async () => {
  vi.useFakeTimers();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => false, hidden: true, addEventListener: () => {} });
  const { connections, startServers } = await import('./servers');
  const { voice } = await import('./voice');
  startServers();
  await vi.advanceTimersByTimeAsync(100);
  const { self } = connections.get().active!.tree;
  const mira = self.get()!;
  let told = 0;
  (await import('./letTalk')).onLetTalk(() => ++told);

  async function become(canTalk: boolean, flags: ClientFlag[] = [], parentId = mira.parentId): Promise<void> {
    const now = { ...mira, parentId, flags, meta: { ...mira.meta, canTalk } };
    backend.emit('connection:on-tree-patched', { connectionId: 'c1', changed: [now], removed: [] });
    await vi.advanceTimersByTimeAsync(100);
  }
  const hears = { ...voiceState, microphoneConnectionId: 'c1' };
  const bob = { clientIds: [2], channelIds: [] };
  for (const [why, state, asked, isTold] of [
    ['the room is heard', hears, Infinity, true],
    ['the user has just asked', hears, 5, false],
    ['the user asked long ago', hears, 600, true],
    ['muted, or heard elsewhere', { ...hears, microphoneConnectionId: 'c2' }, Infinity, false],
    ['the user talks with a key', { ...hears, pushToTalk: true }, Infinity, false],
    [
      'only one person hears the user',
      { ...hears, whisperLists: [{ ...bob, connectionId: 'c1' }] },
      Infinity,
      false,
    ],
  ] as const) {
    voice.set({ ...state, whisperLists: [...state.whisperLists] });
    await become(false);
    if (asked < Infinity) {
      await become(false, ['talk-request']);
      await vi.advanceTimersByTimeAsync(asked * 1000);
    }
    told = 0;
    await become(true);
    expect(told, why).toBe(Number(isTold));
    await vi.advanceTimersByTimeAsync(600_000);
  }
  voice.set(hears);
  await become(false);
  told = 0;
  await become(true, [], 'ch-7');
  expect(told, 'the user has gone to another channel').toBe(0);
  await become(false, [], 'ch-8');
  await become(true, [], 'ch-8');
  expect(told, 'the server tells a moment later who may talk in the new channel').toBe(0);

  await vi.advanceTimersByTimeAsync(600_000);
  await become(false, ['self']);
  await vi.advanceTimersByTimeAsync(600_000);
  vi.stubGlobal('BroadcastChannel', class {});
  (await import('../actions/own')).letTalk(connections.get().active!, [self.get()!], true);
  await become(true);
  expect(told, 'the user has given it to themselves').toBe(0);
});
