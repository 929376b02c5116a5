// Administrators ban people, lift bans, give people rights and write to them.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { downTo, openMenu, overhearMenus } from './menu.mjs';
import { hear, ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';

async function startPerson(t, address, nickname) {
  const program = await startProgram(t, english);
  const page = await program.page('main');
  const ask = (channel, payload) => ipc(page, channel, payload);
  return {
    program,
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

  // Bob joins and Ann bans him, but not his IP address. Both programs run on this computer, so that ban would hit
  // Ann, too.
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

  await t.test('a ban holds, and one for a while ends by itself', async () => {
    await ban(0);
    assert.ok(await isBanned());
    const bans = await ann.ask('connection:list-bans');
    const [trigger] = await ann.ask('connection:list-ban-triggers', { banId: bans[0].banId });
    assert.deepEqual([trigger.nickname, trigger.ip], ['Bob', '127.0.0.1']);
    for (const { banId } of bans) await ann.ask('connection:delete-ban', { banId });
    await ban(3);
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

  await t.test('an offline message waits for its recipient', async () => {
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

  await t.test('what does not reach a partner who has left can be sent as an offline message', async () => {
    const { page } = ann;
    const [from, to] = [ann, bob].map(({ uniqueId }) => `pm-uid-${encodeURIComponent(uniqueId)}`);
    assert.ok(!(await bob.ask('chat:send-message', { channelId: from, text: 'I must go.' }))?.error);
    await page.locator(`[id="chat-${to}"]`).click();
    await shows(page, '.chat-lines', 'I must go.');
    await bob.ask('connection:disconnect');
    await page.locator('.chat-input-row textarea').fill('See you tomorrow & take care');
    await page.keyboard.press('Enter');
    await shows(page, '.unsent', 'Send again');
    await press(page, 'Offline message…');
    const form = await ann.program.page('dialog-admin-tool');
    await write(form, 'Subject', 'Bye');
    press(form, 'Send').catch(() => {}); // the window closes before the click has finished
    await until('the end of the form', () => form.isClosed());
    await shows(page, '.unsent', 'See you tomorrow'); // the program keeps the unsent text until the user discards it
    assert.equal(await bob.connect(), 'connected');
    const { id } = (await bob.ask('connection:list-offline-messages')).find(({ subject }) => subject === 'Bye');
    const { message } = await bob.ask('connection:get-offline-message', { id });
    assert.equal(message, 'See you tomorrow & take care');
    await until('Bob', async () => !(await page.$eval('.unsent', ({ innerText }) => innerText)).includes('Offline'));
    await press(page, 'Discard');
  });

  await t.test('an unsent message is not lost when another tool needs its window', async () => {
    const openTool = (params) => ann.ask('app:open-dialog-window', { view: 'admin-tool', params });
    await openTool({
      mode: 'offlineMessageForm',
      people: JSON.stringify([{ uid: bob.uniqueId, name: 'Bob' }]),
    });
    const window = await ann.program.page('dialog-admin-tool');
    await window.locator('textarea').fill('Dear Bob');
    await Promise.all([openTool({ mode: 'inbox' }), openTool({ mode: 'complaints' })]);
    // Ann has not sent her message yet. Both requests would replace it by a list, but the program asks only once
    // whether to discard the message.
    await press(window, 'Keep writing');
    await window.waitForSelector('.dialog', { hidden: true });
    assert.equal(await window.$eval('textarea', ({ value }) => value), 'Dear Bob');
    await openTool({ mode: 'inbox' });
    await press(window, 'Discard');
    await shows(window, '[data-mode=inbox]', 'Subject');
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

const inDialog = (page, label) => page.locator(`.dialog ::-p-aria([name="${label}"][role="button"])`).click();
const selectRow = (page, text) => page.locator(`.table-body [role=row] ::-p-text(${text})`).click();

test('the windows for administrators', async (t) => {
  const [server, other] = [await startServer(t), await startServer(t)];
  const ann = await startPerson(t, server.address, 'Ann');
  const bob = await startPerson(t, server.address, 'Bob');
  assert.equal(await ann.connect(), 'connected');
  assert.equal(await bob.connect(), 'connected');
  const [{ id: connectionId }] = (await ann.ask('connection:list')).connections;
  const open = async (view) => {
    await ann.ask('app:open-dialog-window', { view, params: { connectionId } });
    return ann.program.page(`dialog-${view}`);
  };

  const askToBanBob = async () => {
    await overhearMenus(ann.page);
    await ann.page.locator(row('Bob')).click({ button: 'right' });
    await until('the menu', () => openMenu(ann.program));
    execFileSync('xdotool', ['key', ...(await downTo(ann.page, 'Ban…')), 'Return']);
    await shows(ann.page, '.dialog', 'Ban Bob from the server?');
  };

  await t.test('a person who leaves while the ban is being written is still banned', async () => {
    await askToBanBob();
    await bob.ask('connection:disconnect');
    await ann.page.waitForSelector(row('Bob'), { hidden: true });
    await inDialog(ann.page, 'Ban');
    await ann.page.waitForSelector('.dialog', { hidden: true });
    const [{ banId, uid }] = await ann.ask('connection:list-bans', { connectionId });
    assert.equal(uid, bob.uniqueId);
    await ann.ask('connection:delete-ban', { connectionId, banId });
    assert.equal(await bob.connect(), 'connected');
  });

  await t.test('a ban from the menu of a person holds', async () => {
    await askToBanBob();
    // Ann and Bob use the same computer, so a ban of Bob's IP address would hit Ann, too.
    await shows(ann.page, '.dialog', 'the same as yours');
    await write(ann.page, 'Reason', 'Too loud');
    await inDialog(ann.page, 'Ban');
    await ann.page.waitForSelector(row('Bob'), { hidden: true });
    assert.match((await bob.connect()).error, /banned|gebannt|gesperrt/);
    const bans = await ann.ask('connection:list-bans', { connectionId });
    assert.deepEqual(bans.filter(({ ip }) => ip), []);
  });

  await t.test('a ban is lifted in one step, on its own server, whatever tab is active', async () => {
    await ann.ask('connection:connect', {
      address: other.address,
      nickname: 'Ann',
      newTab: true,
    });
    const bans = await open('ban-list');
    await shows(bans, '.table-note', '1 entry');
    await selectRow(bans, 'Too loud');
    await press(bans, 'Lift ban…');
    // the button "Cancel" has the focus, so that the user does not lift the ban if they press Enter by mistake
    await bans.waitForFunction(() => document.activeElement.innerText === 'Cancel');
    await inDialog(bans, 'Lift ban');
    await shows(bans, '.data-table', 'Nobody is banned.');

    // If the server refuses, the form stays open and keeps the focus.
    await press(bans, 'New ban…');
    await write(bans, 'Name (pattern)', '(');
    await inDialog(bans, 'Ban');
    await bans.waitForSelector('.dialog .failure');
    await bans.keyboard.press('Escape');
    await bans.waitForSelector('.dialog', { hidden: true });

    assert.equal(await bob.connect(), 'connected');
    await bob.page.keyboard.press('Escape'); // closes the message about the ban
    await bob.page.waitForSelector('.dialog', { hidden: true });
  });

  await t.test('an offline message is announced at the next login', async () => {
    await bob.ask('connection:disconnect', {});
    const clients = await open('client-db');
    await selectRow(clients, 'Bob');
    await press(clients, 'Offline message…');
    const form = await ann.program.page('dialog-admin-tool');
    await write(form, 'Subject', 'Thursday');
    await write(form, 'Message', 'Half an hour later');
    await press(form, 'Send').catch(() => {}); // the window may close before the click has finished
    await until('the form to close', async () =>
      (await ann.program.browser.pages()).every((each) => !each.url().includes('offlineMessageForm')),
    );
    assert.equal(await bob.connect(), 'connected');
    await shows(bob.page, '.notices', 'Ann has written to you');
    await press(bob.page, 'Go to inbox');
    const inbox = await bob.program.page('dialog-admin-tool');
    await selectRow(inbox, 'Thursday');
    await press(inbox, 'Read');
    await shows(inbox, '.letter', 'Half an hour later');
  });

  await t.test('a privilege key that is made here is redeemed there', async () => {
    const keys = await open('privilege-keys');
    await press(keys, 'New key…');
    await write(keys, 'Description', 'For Bob');
    await inDialog(keys, 'Create');
    await shows(keys, '.dialog .failure', 'Please choose a group');
    await keys.locator('.dialog .field:nth-of-type(2) .select button').click();
    await keys.waitForSelector('[role=option]');
    const groups = await keys.$$eval('[role=option]', (all) => all.map(({ innerText }) => innerText.trim()));
    // The list does not offer the group "Guest", since everybody is a member already.
    assert.deepEqual(groups, ['–', 'Server Admin', 'Moderator']);
    await keys.locator('::-p-aria([name="Moderator"][role="option"])').click();
    await until('the closed list', async () => !(await keys.$('[role=option]')));
    // The user has chosen a group, and goes on typing because they think that the next field has the focus. But the
    // group list still has it. The typed text must not choose another group.
    await keys.keyboard.type('see you');
    await inDialog(keys, 'Create');
    await shows(keys, '.dialog', 'Here is the key');
    const [group, token] = await keys.$$eval('.dialog dd', (facts) => facts.map(({ innerText }) => innerText));
    assert.equal(group, 'Moderator');
    await bob.ask('app:open-dialog-window', { view: 'privilege-key-use' });
    const use = await bob.program.page('dialog-privilege-key-use');
    await write(use, 'Key', 'wrong');
    await press(use, 'Use');
    await shows(use, '.failure', 'There is no such key');
    await use.locator('input').fill(token);
    await press(use, 'Use').catch(() => {});
    await inDialog(keys, 'Close');
    await until('the key to be gone', async () => {
      await press(keys, 'Reload');
      return (await keys.$eval('.data-table', (table) => table.innerText)).includes('No keys.');
    });
  });

  await t.test('a temporary password that is made here can be copied at once', async () => {
    await ann.ask('app:open-dialog-window', { view: 'admin-tool', params: { connectionId, mode: 'tempPasswords' } });
    const passwords = await ann.program.page('dialog-admin-tool');
    await press(passwords, 'New password…');
    await inDialog(passwords, 'Create');
    await press(passwords, 'Copy');
    await shows(passwords, '.notices', 'copied');
    await passwords.close().catch(() => {});
  });

  await t.test('a complaint leads to a ban, whose reason does not change whom it hits', async () => {
    const { clientDatabaseId } = await ann.ask('permissions:resolve-client-database-id', {
      connectionId,
      uniqueId: bob.uniqueId,
    });
    await ann.ask('connection:add-complaint', { connectionId, targetDatabaseId: clientDatabaseId, message: 'Sings' });
    await ann.ask('app:open-dialog-window', { view: 'admin-tool', params: { connectionId, mode: 'complaints' } });
    const complaints = await ann.program.page('dialog-admin-tool');
    await selectRow(complaints, 'Sings');
    await press(complaints, 'Ban…');
    await shows(complaints, '.dialog', 'Ban Bob from the server?');
    await shows(complaints, '.dialog', 'the same as yours'); // a warning after the click would keep the dialog open
    await complaints.keyboard.type('Too loud');
    // a click outside the dialog does not close it while its fields contain text
    await complaints.mouse.click(5, 300);
    await inDialog(complaints, 'Ban');
    await complaints.waitForSelector('.dialog', { hidden: true });
    const [ban] = await ann.ask('connection:list-bans', { connectionId });
    assert.deepEqual([ban.uid, ban.reason], [bob.uniqueId, 'Too loud']);
    await until('his end', async () => (await bob.ask('connection:get-state')) !== 'connected');

    // The ban ends while an administrator is about to lift it. After the click on "Lift ban" the list must be empty.
    const bans = await open('ban-list');
    await selectRow(bans, 'Too loud');
    await press(bans, 'Lift ban…');
    await ann.ask('connection:delete-ban', { connectionId, banId: ban.banId });
    await inDialog(bans, 'Lift ban');
    await shows(bans, '.data-table', 'Nobody is banned.');
  });

  await t.test('a refusal is reported even after its dialog was closed', async () => {
    await ann.ask('connection:add-ban', { connectionId, uid: 'twice', durationSeconds: 86_400 });
    const bans = await open('ban-list');
    await press(bans, 'New ban…');
    await bans.waitForSelector('.dialog input');
    await bans.keyboard.type('twice');
    server.child.kill('SIGSTOP');
    try {
      await bans.keyboard.press('Enter');
      await bans.waitForSelector('.dialog-buttons button:disabled');
      await bans.keyboard.press('Escape');
      await bans.waitForSelector('.dialog', { hidden: true });
    } finally {
      server.child.kill('SIGCONT');
    }
    await shows(bans, '.notices', 'already a ban just like this');
  });

  await t.test('a password that is shown only once stays until the user closes it', async () => {
    const logins = await open('query-manage');
    await press(logins, 'New login…');
    await write(logins, 'Name', 'statistics');
    await inDialog(logins, 'Create');
    await shows(logins, '.dialog', 'shown only now');
    await logins.mouse.click(5, 300);
    await logins.keyboard.press('Escape');
    await shows(logins, '.dialog', 'shown only now');
    await inDialog(logins, 'Close');
    await logins.waitForSelector('.dialog', { hidden: true });
  });
});
