import { expect, test, vi } from 'vitest';
import { playBackend } from '../../dev/playedBackend';

const info = (name: string, id: number) => ({ id, name, description: '' });
const kick = 'i_client_kick_from_server_power';
const ban = 'b_client_ban_create';

async function start() {
  vi.resetModules();
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { hasFocus: () => true });
  let own: Record<string, number> = { [kick]: 50 };
  backend.answers['permissions:get-own'] = () => ({ known: Object.keys(own).length > 0, values: own });
  backend.answers['permissions:get-catalog'] = () => ({
    permissions: [info(kick, 1), info(ban, 2)],
    groups: [],
  });
  const change = (values: Record<string, number>) => {
    own = values;
    for (let i = 0; i < 300; i++) backend.emit('permissions:on-own-changed', { connectionId: 'c1' });
  };
  const asked = () => backend.calls.filter(({ channel }) => channel === 'permissions:get-own').length;
  const { may } = await import('./rights');
  const { allowedEntries } = await import('./menuLines');
  return { backend, change, asked, may, allowedEntries };
}

test('menus offer everything until it is known what the user may do, and follow every change', async () => {
  const { change, asked, may, allowedEntries } = await start();
  const entries = () =>
    allowedEntries('c1', [
      { label: 'chat' },
      '-',
      { label: 'kick', needs: [kick] },
      '-',
      { label: 'ban', needs: [ban] },
      '-',
      { label: 'new', needs: ['b_of_newer_servers'] },
    ]).map((entry) => (entry === '-' ? entry : entry.label));

  expect(entries()).toEqual(['chat', '-', 'kick', '-', 'ban', '-', 'new']);
  await vi.waitFor(() => expect(entries()).toEqual(['chat', '-', 'kick', '-', 'new']));
  change({ [kick]: 0, [ban]: 1 });
  await vi.waitFor(() => expect(entries()).toEqual(['chat', '-', 'ban', '-', 'new']));
  // the first menu has caused one request, and the 300 events that `change` sends have caused only one more
  expect(asked()).toBe(2);
  change({ [kick]: -1 });
  await vi.waitFor(() => expect(may('c1', kick)).toBe(true));
  expect(may('c1', ban)).toBe(false);
});

test('the permissions of the last login do not count after it', async () => {
  const { backend, may } = await start();
  may('c1', ban);
  await vi.waitFor(() => expect(may('c1', ban)).toBe(false));
  backend.emit('connection:on-state-changed', { connectionId: 'c1', state: 'reconnecting' });
  expect(may('c1', ban)).toBe(true);
  // During the reconnect, the server has sent the permissions before the login was complete. It does not send
  // them again, so the page must load them after the login.
  backend.emit('connection:on-state-changed', { connectionId: 'c1', state: 'connected' });
  await vi.waitFor(() => expect(may('c1', ban)).toBe(false));
});

test("actions that only the channel denies are named, until somebody changes the user's groups", async () => {
  const { backend, change, may, allowedEntries } = await start();
  const { startServers, serverById } = await import('./servers');
  startServers();
  const self = () => serverById('c1')?.tree.self.get();
  await vi.waitFor(() => expect(self()).toBeTruthy());
  const lines = () =>
    allowedEntries('c1', [{ label: 'Kick …', needs: [kick] }]).map((entry) =>
      entry === '-' ? entry : entry.label,
    );
  may('c1', kick);
  await vi.waitFor(() => expect(may('c1', ban)).toBe(false));
  expect(lines()).toEqual(['Kick …']);

  const goTo = (parentId: string) => {
    const there = { ...self()!, parentId };
    backend.emit('connection:on-tree-patched', { connectionId: 'c1', changed: [there], removed: [] });
  };
  const clock = vi.spyOn(performance, 'now');
  const later = () => clock.mockReturnValue(performance.now() + 60_000);
  goTo('ch-7');
  change({ [ban]: 1 });
  await vi.waitFor(() => expect(lines()).toEqual(['rights.notHere']));
  later();
  change({ [ban]: 0 });
  await vi.waitFor(() => expect(lines()).toEqual([]));
  change({ [kick]: 50 });
  await vi.waitFor(() => expect(lines()).toEqual(['Kick …']));
  // The user enters another channel. Their permissions change only some time later. So the channel is not the
  // reason: somebody has changed the user's groups.
  goTo('ch-8');
  later();
  change({ [ban]: 1 });
  await vi.waitFor(() => expect(lines()).toEqual([]));
  clock.mockRestore();
});

test('actions that another channel group or a deleted channel has allowed are not named', async () => {
  const { change, may, allowedEntries } = await start();
  const { startServers, serverById } = await import('./servers');
  startServers();
  const self = () => serverById('c1')?.tree.self.get();
  await vi.waitFor(() => expect(self()).toBeTruthy());
  const goTo = (parentId: string, channelGroup: number, removed: string[] = []) => {
    const there = { ...self()!, parentId, meta: { ...self()!.meta, channelGroup } };
    serverById('c1')!.tree.patch({ changed: [there], removed });
  };
  const isNamed = (disabled = false) =>
    allowedEntries('c1', [{ label: 'Kick', needs: [kick], disabled }]).length > 0;
  goTo('ch-4', 5); // a channel that the user owns
  may('c1', kick);
  await vi.waitFor(() => expect(may('c1', ban)).toBe(false));
  goTo('ch-7', 7);
  change({ [ban]: 1 });
  await vi.waitFor(() => expect(may('c1', kick)).toBe(false));
  expect(isNamed()).toBe(false);
  goTo('ch-7', 5);
  expect([isNamed(), isNamed(true)]).toEqual([true, false]);
  goTo('ch-7', 5, ['ch-4']);
  expect(isNamed()).toBe(false);
});
