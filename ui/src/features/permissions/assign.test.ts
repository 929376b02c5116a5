import { expect, test, vi } from 'vitest';
import { playBackend } from '../../../dev/playedBackend';
import * as world from '../../../dev/world';

test('there is a single question before several people join a group that can change permissions', async () => {
  const backend = playBackend();
  vi.stubGlobal('window', { kq: backend.door, addEventListener: () => {} });
  vi.stubGlobal('document', { documentElement: {}, hasFocus: () => true });
  vi.stubGlobal('BroadcastChannel', class {});
  const { setMembers } = await import('./assign');
  const { isAtWork } = await import('../../actions/oneByOne');
  const { dialogs } = await import('../../stores/dialogs');
  const { serverById, startServers } = await import('../../stores/servers');
  startServers();
  const server = (await vi.waitUntil(() => serverById('c1')))!;
  const own = { admins: 'i_permission_modify_power', crew: 'i_client_kick_from_server_power' };
  const ids = { admins: 6, crew: 8, hidden: 9 };
  backend.answers['permissions:list-values'] = (subject) => {
    if (!('groupId' in subject) || subject.groupId === ids.hidden)
      throw Object.assign(new Error(), { words: '', kind: 'not-allowed' });
    const name = subject.groupId === ids.admins ? own.admins : own.crew;
    return [{ name, value: 75, negated: false, skip: false }];
  };
  const group = (name: keyof typeof ids) => ({
    ...{ id: ids[name], name },
    ...{ type: 1, iconId: 0 },
    sortId: 0,
    savedb: true,
    nameMode: 0,
  });
  const people = [
    world.client(4, 1, 'Ana', [], { serverGroups: ['6'] }),
    world.client(2, 1, 'Bo'),
    world.client(3, 1, 'Troll'),
  ];
  const added = () =>
    backend.calls.filter(({ channel }) => channel === 'permissions:add-group-client').length;

  const cancelled = setMembers(server, people, group('admins'), true);
  expect(isAtWork()).toBe(true); // the page is still working, so the window would not close at once
  await vi.waitFor(() => expect(dialogs.get()).toHaveLength(1));
  dialogs.get()[0]!.buttons[0]!.run!('');
  expect([await cancelled, added()]).toEqual([false, 0]);
  const confirmed = setMembers(server, people, group('admins'), true);
  await vi.waitFor(() => expect(dialogs.get()).toHaveLength(2));
  expect(added()).toBe(0);
  dialogs.get()[1]!.buttons[1]!.run!('');
  // two people were added, because Ana is a member already
  expect([await confirmed, added()]).toEqual([true, 2]);

  await setMembers(server, people, group('crew'), true);
  await setMembers(server, people, group('hidden'), true);
  await setMembers(server, people, group('admins'), false);
  expect([dialogs.get().length, added()]).toEqual([2, 8]);

  // Before the user leaves a group themselves there is a question, also if they do so with another login.
  const laptop = world.client(5, 1, 'Mira', [], { uid: server.tree.self.get()!.meta.uid });
  expect(await setMembers(server, [laptop], group('admins'), false), 'no member').toBe(true);
  const stays = setMembers(server, [...people, laptop], group('admins'), false, 'all');
  await vi.waitFor(() => expect(dialogs.get()).toHaveLength(3));
  dialogs.get()[2]!.buttons[0]!.run!('');
  expect(await stays).toBe(false);
});
