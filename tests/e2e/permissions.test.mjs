// Administrators give people rights on a server and take them away.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hear, ipc, startProgram, until } from './program.mjs';
import { english } from './reading.mjs';
import { startServer } from './server.mjs';

async function join(t, nickname, address) {
  const program = await startProgram(t, english);
  const page = await program.page('main');
  const ask = (channel, payload) => ipc(page, channel, payload);
  assert.equal(await ask('connection:connect', { address, nickname }), 'connected');
  return { page, ask };
}

// The first user who joins becomes the administrator. "Echo" does not count, because the test server only simulates
// this user.
test('a guest gets a group and loses it again', async (t) => {
  const server = await startServer(t, '--echo');
  const admin = await join(t, 'Ann', server.address);
  const guest = await join(t, 'Bob', server.address);
  const changes = await hear(guest.page, 'permissions:on-own-changed');
  // Opens the guest's "Administration" menu and returns whether it offers the list of bans.
  const isOfferedBans = async () => {
    await guest.page.locator('.menu-title::-p-text(Administration)').click();
    await guest.page.waitForSelector('[role=menu]');
    const lines = await guest.page.$$eval('[role=menuitem]', (all) => all.map((each) => each.textContent));
    await guest.page.keyboard.press('Escape');
    await guest.page.waitForSelector('[role=menu]', { hidden: true });
    assert.ok(lines.includes('Inbox'), lines.join());
    return lines.includes('Ban list');
  };
  const may = async (permission) => (await guest.ask('permissions:get-own')).values[permission] ?? 0;

  const groups = await admin.ask('permissions:list-groups', 'server');
  const { id: groupId } = groups.find(({ name }) => name === 'Moderator');
  const { uniqueId } = await guest.ask('identity:get-active');
  const { clientDatabaseId } = await admin.ask('permissions:resolve-client-database-id', { uniqueId });
  const membership = { groupId, clientDatabaseId };

  await t.test('a guest may not ban', async () => {
    assert.equal(await may('b_client_ban_create'), 0);
    await until('a menu without bans', async () => !(await isOfferedBans()));
    const { error } = await guest.ask('permissions:add-group-client', membership);
    assert.match(error, /insufficient client permissions/);
    // The error on the guest's pages names the missing right.
    const words = await guest.page.evaluate(
      (of) => window.kq.ipc('permissions:add-group-client', of).catch(({ words }) => words),
      membership,
    );
    assert.equal(words.key, 'failure.powerTooLow');
    assert.match(words.values.permission.key, /^permission\.i_group_member_add_power$/);
  });

  await t.test('the group gives the right without a new login', async () => {
    assert.equal(await admin.ask('permissions:add-group-client', membership), null);
    await until('the new right', async () => (await may('b_client_ban_create')) === 1);
    assert.ok((await changes()).length > 0);
    await until('a menu with bans', isOfferedBans);
    const members = await admin.ask('permissions:list-group-clients', {
      groupId,
    });
    assert.deepEqual(members, [{ clientDatabaseId, uniqueId, nickname: 'Bob' }]);
  });

  await t.test('members get what the group gets', async () => {
    const value = {
      subject: { kind: 'server-group', groupId },
      name: 'b_icon_manage',
      mode: 'value',
      value: 1,
    };
    assert.equal(await admin.ask('permissions:set-value', value), null);
    await until('the right', async () => (await may('b_icon_manage')) === 1);
  });

  await t.test('without the group, the member is a guest again', async () => {
    assert.equal(await admin.ask('permissions:remove-group-client', membership), null);
    await until(
      'the loss',
      async () => (await may('b_client_ban_create')) === 0 && (await may('b_icon_manage')) === 0,
    );
    await until('a menu without bans', async () => !(await isOfferedBans()));
  });
});
