// What those who run a server do about people: keep them out, let them in again, hand out rights, write to them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hear, ipc, startProgram, until } from './program.mjs';
import { english } from './reading.mjs';
import { startServer } from './server.mjs';

async function startPerson(t, address, nickname) {
  const program = await startProgram(t, english);
  const page = await program.page('main');
  const ask = (channel, payload) => ipc(page, channel, payload);
  return {
    page,
    ask,
    connect: (more) => ask('connection:connect', { address, nickname, ...more }),
    uniqueId: (await ask('identity:get-active')).uniqueId,
  };
}

test('an administrator and a guest', async (t) => {
  const server = await startServer(t);
  const ann = await startPerson(t, server.address, 'Ann');
  const bob = await startPerson(t, server.address, 'Bob');
  assert.equal(await ann.connect(), 'connected');

  // Bob comes, and Ann bans him by everything but his address, which is hers as well.
  const ban = async (durationSeconds) => {
    assert.equal(await bob.connect(), 'connected');
    const people = (node) => [node, ...(node.children ?? []).flatMap(people)];
    const { meta } = await until('Bob', async () =>
      people((await ann.ask('connection:get-tree'))[0]).find(({ name }) => name === 'Bob'),
    );
    const whom = { clientId: meta.clid, uniqueId: bob.uniqueId };
    const stranger = await ann.ask('connection:ban-client', {
      ...whom,
      uniqueId: ann.uniqueId,
    });
    assert.match(stranger.error, /no longer on the server/);
    const wish = { ...whom, banIp: false, durationSeconds, reason: 'Too loud' };
    assert.deepEqual(await ann.ask('connection:ban-client', wish), {
      banned: ['uid', 'hwid'],
      missing: [],
    });
    await until('his end', async () => (await bob.ask('connection:get-state')) !== 'connected');
  };
  const isBanned = async () => /banned/.test((await bob.connect()).error);

  await t.test('a ban holds and ends by itself', async () => {
    await ban(6);
    assert.ok(await isBanned());
    const [{ banId }] = await ann.ask('connection:list-bans');
    const [trigger] = await ann.ask('connection:list-ban-triggers', { banId });
    assert.deepEqual([trigger.nickname, trigger.ip], ['Bob', '127.0.0.1']);
    await until('the end of the ban', async () => (await bob.connect()) === 'connected');
    assert.deepEqual(await ann.ask('connection:list-bans'), []);
  });

  await t.test('a ban can be undone', async () => {
    await ban(0);
    const bans = await ann.ask('connection:list-bans');
    assert.equal(bans.length, 2);
    await ann.ask('connection:delete-ban', { banId: bans[0].banId });
    assert.ok(await isBanned());
    await ann.ask('connection:delete-ban', { banId: bans[1].banId });
    assert.equal(await bob.connect(), 'connected');
  });

  await t.test('a privilege key made here is redeemed there, once', async () => {
    const groups = await ann.ask('permissions:list-groups', 'server');
    const { id: groupId } = groups.find(({ name }) => name === 'Moderator');
    const { token } = await ann.ask('connection:create-privilege-key', {
      groupId,
      description: 'For Bob',
    });
    const [key] = await ann.ask('connection:list-privilege-keys');
    assert.deepEqual([key.token, key.groupId, key.description], [token, groupId, 'For Bob']);
    const mayBan = async () => (await bob.ask('permissions:get-own')).values.b_client_ban_create === 1;
    assert.equal(await mayBan(), false);
    const lines = await hear(bob.page, 'connection:on-event-log');
    assert.equal(await bob.ask('connection:use-privilege-key', { token }), null);
    await until('his new rights', mayBan);
    assert.ok((await lines()).some(({ text }) => text === 'Privilege key used'));
    assert.equal((await bob.ask('connection:use-privilege-key', { token })).error, 'privilege-key-invalid');
  });

  await t.test('a message waits for who is not there', async () => {
    await bob.ask('connection:disconnect');
    const letter = { subject: 'Tomorrow', message: 'We meet at eight.' };
    const sent = await ann.ask('connection:send-offline-message', {
      recipientUid: bob.uniqueId,
      ...letter,
    });
    assert.equal(sent, null);
    assert.equal(await bob.connect(), 'connected');
    const [{ id, senderName, read }] = await bob.ask('connection:list-offline-messages');
    assert.deepEqual([senderName, read], ['Ann', false]);
    assert.equal((await bob.ask('connection:get-offline-message', { id })).message, letter.message);
    assert.deepEqual(await ann.ask('connection:list-offline-messages'), []);
  });

  await t.test('a temporary password opens the server for a while', async () => {
    await bob.ask('connection:disconnect');
    await ann.ask('connection:edit-server', {
      virtualserver_password: 'for friends',
    });
    const password = 'for today';
    assert.ok((await bob.connect({ password })).error);
    const wish = { password, durationSeconds: 6, description: 'Guests' };
    assert.equal(await ann.ask('connection:create-temporary-server-password', wish), null);
    assert.equal(await bob.connect({ password }), 'connected');
    await bob.ask('connection:disconnect');
    await until('its end', async () => (await ann.ask('connection:list-temporary-server-passwords')).length === 0);
    assert.ok((await bob.connect({ password })).error);
  });
});
