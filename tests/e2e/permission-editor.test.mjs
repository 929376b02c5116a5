// An administrator sets who may do what, in the permission editor.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows, stopClock } from './reading.mjs';
import { startServer } from './server.mjs';

const permission = 'i_client_kick_from_server_power';
const search = '.permission-tools input[type=search]';
const groupCount = 50;

test('the permission editor', async (t) => {
  const server = await startServer(t, '--permissions', '500', '--people', '3');
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const ask = (channel, payload) => ipc(main, channel, payload);
  assert.equal(await ask('connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  const groups = [];
  for (let i = 1; i <= groupCount; i++) {
    groups.push(await ask('permissions:create-group', { target: 'server', name: `Crew ${i}` }));
    const subject = { kind: 'server-group', groupId: groups.at(-1).id };
    await ask('permissions:set-value', { subject, name: permission, mode: 'value', value: i });
  }
  const valueOf = async (groupId) =>
    (await ask('permissions:list-values', { kind: 'server-group', groupId })).find(
      ({ name }) => name === permission,
    );

  await ask('app:open-permission-editor-window', {});
  const page = await program.page('permission-editor');
  await page.waitForSelector('.permission');
  const choose = (name) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
  const field = `::-p-aria([name="Power to kick from the server: Value"])`;
  const shown = () =>
    page.evaluate(() => ({
      name: document.querySelector('.permission-head h2')?.textContent,
      value: document.querySelector('.permission-number')?.value,
    }));

  await t.test('Tab begins at the top', async () => {
    await page.keyboard.press('Tab');
    await page.waitForSelector('[role=tab]:focus');
  });

  await t.test('clicking through fifty groups, each value stands under the name of its group', async () => {
    await page.locator(search).fill('kick from the server');
    await page.waitForSelector(field);
    const seen = await page.evaluate(async (count) => {
      const seen = new Set();
      const look = () => {
        const name = document.querySelector('.permission-head h2')?.textContent;
        const value = document.querySelector('.permission-number')?.value;
        if (name?.startsWith('Crew') && value) seen.add(`${name}: ${value}`);
      };
      const watcher = new MutationObserver(look);
      watcher.observe(document.body, {
        subtree: true,
        childList: true,
        characterData: true,
        attributes: true,
      });
      const items = [...document.querySelectorAll('.pick-list .side-item')].filter((item) =>
        item.textContent.startsWith('Crew'),
      );
      for (const item of items) {
        item.click();
        look();
        await new Promise((done) => setTimeout(done, Math.random() * 8));
      }
      while (!document.querySelector('.permission-number')) await new Promise((done) => setTimeout(done, 20));
      await new Promise((done) => setTimeout(done, 500));
      look();
      watcher.disconnect();
      return { clicked: items.length, seen: [...seen] };
    }, groupCount);
    assert.equal(seen.clicked, groupCount);
    assert.ok(seen.seen.length > 0);
    for (const each of seen.seen) assert.match(each, /^Crew (\d+): \1$/);
  });

  await t.test('a value is changed where it stands, and the change undone', async () => {
    await choose('Crew 7');
    await until('its value', async () => (await shown()).value === '7');
    await page.locator(field).fill('70');
    await page.keyboard.press('Enter');
    await until('the change', async () => (await valueOf(groups[6].id)).value === 70);
    await press(page, 'Undo for Crew 7: Power to kick from the server');
    await until('the old value', async () => (await valueOf(groups[6].id)).value === 7);
  });

  await t.test('the editor says why a person has a permission', async () => {
    const { id } = (await ask('connection:get-tree'))[0].children
      .flatMap(({ children }) => children)
      .find((node) => node.id.startsWith('u-') && !node.meta.isSelf);
    const clientId = Number(id.slice(2));
    const { clientDatabaseId } = await ask('permissions:resolve-client-database-id', { clientId });
    await ask('permissions:add-group-client', { groupId: groups[11].id, clientDatabaseId });
    await ask('app:open-permission-editor-window', { tab: 'client', clientId });
    await page.waitForSelector('.permission');
    await page.locator(search).fill('kick from the server');
    await shows(page, '.reason', '12 by Crew 12');
    // Waits until the channel tree shows the person as a member of the group. The next step removes them from the
    // group. If that happened too early, the tree would never show them as a member.
    await until('the news of it', async () => {
      const below = ({ children = [] }) => children.flatMap((child) => [child, ...below(child)]);
      const node = below((await ask('connection:get-tree'))[0]).find((each) => each.id === id);
      return node?.meta.serverGroups.includes(String(groups[11].id));
    });
    // Another administrator removes the person from the group.
    await ask('permissions:remove-group-client', { groupId: groups[11].id, clientDatabaseId });
    await until('another reason', () =>
      page.$eval('.reason', ({ innerText }) => !innerText.includes('Crew 12')).catch(() => true),
    );
    await ask('permissions:add-group-client', { groupId: groups[11].id, clientDatabaseId });
    await shows(page, '.reason', '12 by Crew 12');
    // Another administrator changes a permission of the group. When the user comes back to the window, it must show
    // the new value.
    const subject = { kind: 'server-group', groupId: groups[11].id };
    await ask('permissions:set-value', { subject, name: permission, mode: 'value', value: 60 });
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    await shows(page, '.reason', '60 by Crew 12');
  });

  await t.test('a group is given to several at once, and shown as the server says', async () => {
    const below = ({ children = [] }) => children.flatMap((child) => [child, ...below(child)]);
    const people = async () =>
      below((await ask('connection:get-tree'))[0]).filter(({ id, meta }) => id.startsWith('u-') && !meta.isSelf);
    // Chooses one member of the group and one person who is not a member. People come and go, and the channel tree
    // shows new members with a delay. So the test searches until it finds both.
    const isMember = ({ meta }) => meta.serverGroups.includes(String(groups[11].id));
    const chosen = await until('one who has it and one who has not', async () => {
      const all = await people();
      const [member, other] = [all.find(isMember), all.find((each) => !isMember(each))];
      return member && other && [member.id, other.id];
    });
    const clientId = chosen.map((id) => id.slice(2)).join();
    await ask('app:open-server-group-assignment-window', { clientId, nickname: '' });
    const assignment = await program.page('server-group-assignment');
    const box = `::-p-aria([name="Crew 12"][role="checkbox"])`;
    // The window shows the groups of two people, and only one of them is a member of "Crew 12". So the checkbox of
    // this group is half ticked.
    await until('half a tick', () =>
      assignment.$eval(box, ({ indeterminate }) => indeterminate).catch(() => false),
    );
    const haveIt = async (wanted) =>
      (await people())
        .filter(({ id }) => chosen.includes(id))
        .every((each) => isMember(each) === wanted);
    for (const wanted of [true, false]) {
      await assignment.locator(box).click();
      await until(`both ${wanted ? 'in' : 'out'}`, () => haveIt(wanted));
      await until('the tick', () => assignment.$eval(box, ({ checked }, expected) => checked === expected, wanted));
    }
    // Clicks the checkbox twice, without waiting for the server in between. The second click must undo the first one.
    await assignment.$eval(box, (each) => [1, 2].forEach(() => each.click()));
    await sleep(1000);
    await until('both out', () => haveIt(false));
  });

  await t.test('a group is made like another one, filled, renamed and deleted', async () => {
    const heading = (name) => shows(page, '.permission-head h2', name);
    const named = async (name) =>
      (await ask('permissions:list-groups', 'server')).find((each) => each.name === name);
    const fill = async (label, title, name, button) => {
      const form = await program.page(label);
      const field = `::-p-aria([name="${title}"][role="textbox"])`;
      await form.locator(field).fill(name);
      // The window may close before the click has finished.
      await press(form, button).catch(() => {});
    };
    await page.locator('::-p-aria([name="Server groups"][role="tab"])').click();
    await press(page, 'Create group');
    await fill('permission-group-create', 'Name', 'Pilots', 'Create group');
    await heading('Pilots');
    const { id } = await named('Pilots');
    assert.equal(await valueOf(id), undefined);
    // A new group starts with the permissions of the guests' group. People who join the new group leave the guests'
    // group, and would otherwise lose permissions.
    const valuesOf = (groupId) => ask('permissions:list-values', { kind: 'server-group', groupId });
    const guests = await valuesOf((await named('Guest')).id);
    assert.ok(guests.length > 0);
    assert.deepEqual(await valuesOf(id), guests);

    await page.locator('.permission-head .select button').click();
    await page.locator('::-p-aria([name="Crew 9"][role="option"])').click();
    await shows(page, '.dialog', 'Copy the values of “Crew 9” to “Pilots”?');
    await press(page, 'Copy');
    await until('the value of the other group', async () => (await shown()).value === '9');

    await press(page, 'Rename');
    await fill('permission-group-rename', 'New name of “Pilots”', 'Captains', 'Save');
    await heading('Captains');

    await press(page, 'Delete group');
    await shows(page, '.dialog', 'Delete the group “Captains”?');
    await press(page, 'Delete');
    await until('the loss', async () => !(await named('Captains')));
    await shows(page, '.permission-page', '“Captains” has been deleted.');
  });

  await t.test('two clicks in a row take one member out, not the next one as well', async () => {
    const below = ({ children = [] }) => children.flatMap((child) => [child, ...below(child)]);
    const groupId = groups[19].id;
    for (const { id, meta } of below((await ask('connection:get-tree'))[0])) {
      if (!id.startsWith('u-') || meta.isSelf) continue;
      const { clientDatabaseId } = await ask('permissions:resolve-client-database-id', { clientId: meta.clid });
      await ask('permissions:add-group-client', { groupId, clientDatabaseId });
    }
    const count = async () => (await ask('permissions:list-group-clients', { groupId })).length;
    const before = await count();
    assert.ok(before > 1);
    await choose('Crew 20');
    await press(page, 'Members');
    const button = await page.waitForSelector('.group-members li button');
    const { x, y } = await button.boundingBox();
    const startClock = await stopClock(page); // the second click comes soon, however slow the machine is
    await page.mouse.click(x + 5, y + 5);
    await until('one less', async () => (await count()) < before);
    await page.mouse.click(x + 5, y + 5);
    await startClock();
    await until('the shorter list', async () => (await page.$$('.group-members li')).length === before - 1);
    assert.equal(await count(), before - 1);
    // The user closes the window before the server has answered their last change. The program must warn them.
    server.child.kill('SIGSTOP');
    try {
      await page.locator('.group-members li button').click();
      await press(page, 'Close');
      await shows(page, '.dialog', 'Not everything is done yet');
    } finally {
      server.child.kill('SIGCONT');
    }
    await press(page, 'Cancel');
    await until('one less again', async () => (await count()) === before - 2);
    await press(page, 'Permissions');
  });

  await t.test('a search for a person leads to them, and to nobody else', async () => {
    // Connects two people to the server and disconnects them again. The server remembers them, so the search must
    // find them.
    const here = (await ask('connection:list')).activeConnectionId;
    const beKnown = async (nickname) => {
      const { id: identityId } = await ask('identity:create', { name: nickname });
      await ask('connection:connect', { address: server.address, nickname, identityId, newTab: true });
      await ask('connection:disconnect', { connectionId: (await ask('connection:list')).activeConnectionId });
      await ask('identity:delete', { id: identityId });
      await ask('connection:set-active', { connectionId: here });
    };
    for (const nickname of ['Quentina', 'Quentin']) await beKnown(nickname);

    const members = async () => (await ask('permissions:list-group-clients', { groupId: groups[20].id })).length;
    await choose('Crew 21');
    await press(page, 'Members');
    await page.waitForSelector('.group-members input:focus');
    await page.keyboard.type('quentin');
    await until('both', async () => (await page.$$('.group-members li')).length === 2);
    await page.keyboard.press('Enter');
    await page.waitForSelector('.group-members li .kq-btn:focus');
    await sleep(500);
    assert.equal(await members(), 0);
    await page.keyboard.press('Enter'); // Enter presses the focused button
    await until('a member', async () => (await members()) === 1);
    await page.waitForSelector('.group-members input:focus');
    await page.keyboard.type('quentin'); // the search finds a member and a person outside the group
    await until('both again', async () => (await page.$$('.group-members li')).length === 2);
    await page.keyboard.press('Enter');
    await page.waitForSelector('.group-members li .kq-btn:focus');
    await sleep(500);
    assert.equal(await members(), 1);
    await press(page, 'Permissions');

    await page.locator('::-p-aria([name="People"][role="tab"])').click();
    const find = '::-p-aria([name="Name or unique ID"])';
    await page.locator(find).click();
    await page.keyboard.type('quentin');
    await page.keyboard.press('Enter');
    await until('whom the search names', async () => (await shown()).name === 'Quentin');
    await page.locator(find).click({ count: 3 });
    server.child.kill('SIGSTOP');
    await page.keyboard.type('quentina');
    await page.keyboard.press('Enter');
    const meanwhile = await shown();
    server.child.kill('SIGCONT');
    // While the program searches for the next person, the editor must be empty. Otherwise the user could change the
    // previous person's permissions by mistake.
    assert.deepEqual(meanwhile, {});
    await until('the next one', async () => (await shown()).name === 'Quentina');
    await beKnown('QUENTIN');
    await page.locator(find).fill('quentin');
    await page.keyboard.press('Enter');
    await until('which of the two', async () => /^quentin \S{20}/i.test((await shown()).name));
    await page.locator('::-p-aria([name="Server groups"][role="tab"])').click();
  });

  await t.test('the arrow keys open the group where they stop, once the key is released', async () => {
    await choose('Crew 30');
    await until('the group', async () => (await shown()).value === '30');
    // Simulates a held arrow key. X11 sometimes reports a held key as pressed and released several times.
    const meanwhile = await page.evaluate(async () => {
      const event = { key: 'ArrowDown', bubbles: true, cancelable: true };
      for (const type of ['keydown', 'keyup', 'keydown', 'keyup'])
        document.activeElement.dispatchEvent(new KeyboardEvent(type, event));
      await new Promise((done) => setTimeout(done));
      return document.querySelector('.permission-head h2').textContent;
    });
    assert.equal(meanwhile, 'Crew 30');
    await until('the second one after it', async () => (await shown()).value === '32');
    assert.equal((await shown()).name, 'Crew 32');
  });

  await t.test('an unfinished number is not sent while the editor asks whether to discard it, nor afterwards', async () => {
    const written = () => page.$eval(field, ({ value }) => value);
    await choose('Crew 32');
    await until('its value', async () => (await shown()).value === '32');
    await page.locator(field).click({ count: 3 });
    await page.keyboard.type('5');
    await program.closeWindow('Permissions');
    await press(page, 'Keep writing');
    await until('no question', async () => !(await page.$('.dialog')));
    assert.equal(await written(), '5');
    await ask('app:open-permission-editor-window', { tab: 'server-group', groupId: groups[0].id });
    await press(page, 'Discard');
    await until('the other group', async () => (await shown()).name === 'Crew 1');
    await sleep(500);
    assert.equal((await valueOf(groups[31].id)).value, 32);
    await page.locator(search).fill('kick from the server');
  });

  await t.test('when somebody else deletes the open group, no other one takes its place', async () => {
    await choose('Crew 3');
    await until('the group', async () => (await shown()).name === 'Crew 3');
    // Deletes the group in a second tab on the same server. For the first tab, this is a change by another user,
    // because the tabs do not tell each other about changes.
    const active = async () => (await ask('connection:list')).activeConnectionId;
    const here = await active();
    await ask('connection:connect', { address: server.address, nickname: 'Rita', newTab: true });
    const connectionId = await active();
    assert.notEqual(connectionId, here);
    await ask('connection:set-active', { connectionId: here });
    await ask('permissions:delete-group', { connectionId, target: 'server', groupId: groups[2].id });
    await shows(page, '.permission-page', '“Crew 3” has been deleted.');
    assert.deepEqual(await shown(), {});
    await ask('connection:disconnect', { connectionId });
    await ask('app:open-permission-editor-window', { tab: 'server-group', groupId: groups[2].id });
    await shows(page, '.permission-page', 'What this window was opened for is no longer there.');
    assert.deepEqual(await shown(), {});
  });

  await t.test('users do not take the power from themselves by mistake', async () => {
    const power = 'i_permission_modify_power';
    const admins = (await ask('permissions:list-groups', 'server')).find(({ name }) => name === 'Server Admin');
    const subject = { kind: 'server-group', groupId: admins.id };
    const now = async () =>
      (await ask('permissions:list-values', subject)).find(({ name }) => name === power)?.value;
    const before = await now();
    assert.ok(before > 7);
    await choose('Server Admin');
    await page.locator(search).fill('power to change permissions');
    const own = `::-p-aria([name="Power to change permissions: Value"])`;
    await page.locator(own).fill('7');
    await page.keyboard.press('Enter');
    await shows(page, '.dialog', 'Take the power from yourself?');
    await press(page, 'Cancel');
    await until('the old value', () => page.$eval(own, ({ value }, old) => value === String(old), before));
    assert.equal(await now(), before);
    // The user wants to remove their own right to change permissions. After that they could not even undo this step.
    // So the program asks for a confirmation.
    await press(page, 'Power to change permissions: Clear');
    await shows(page, '.dialog', 'Take the power from yourself?');
    await press(page, 'Cancel');
    assert.equal(await now(), before);
    await page.locator(search).fill('kick from the server');
  });

  await t.test('guests do not get that power by mistake', async () => {
    const permission = 'b_permission_modify_power_ignore';
    const idOf = async (name) =>
      (await ask('permissions:list-groups', 'server')).find((each) => each.name === name).id;
    const given = async (groupId) =>
      (await ask('permissions:list-values', { kind: 'server-group', groupId })).some(
        ({ name, value }) => name === permission && value === 1,
      );
    const yes = '[aria-label="Change permissions whatever power they need: Value"] button:first-child';
    await page.locator(search).fill('whatever power they need');
    await choose('Crew 5');
    await until('the group', async () => (await shown()).name === 'Crew 5');
    await page.locator(yes).click();
    await until('the power', () => given(groups[4].id));

    const guests = await idOf('Guest');
    const warning = 'Everybody who comes gets the group “Guest”';
    await choose('Guest');
    await until('the group', async () => (await shown()).name === 'Guest');
    await page.locator(yes).click();
    await shows(page, '.dialog', warning);
    await press(page, 'Cancel');
    await page.locator('.permission-head .select button').click();
    await page.locator('::-p-aria([name="Crew 5"][role="option"])').click();
    await press(page, 'Copy');
    await shows(page, 'body', warning);
    await press(page, 'Cancel');
    await until('no question', async () => !(await page.$('.dialog')));
    assert.equal(await given(guests), false);
    await page.locator(yes).click();
    await press(page, 'Change it anyway');
    await until('the value that the user insists on', () => given(guests));

    await page.locator('::-p-aria([name="Channels"][role="tab"])').click();
    await page.locator(yes).click();
    await shows(page, '.dialog', 'Everybody in the channel “Lobby” can change permissions then');
    await press(page, 'Cancel');
    await page.locator('::-p-aria([name="Server groups"][role="tab"])').click();
    await page.locator(search).fill('kick from the server');
  });

  await t.test('an icon goes to the group for which the icons were opened', async () => {
    await choose('Crew 5');
    await until('the group', async () => (await shown()).name === 'Crew 5');
    await press(page, 'Icon of the group');
    const viewer = await program.page('icon-viewer');
    await viewer.locator('.icon-tile:not([aria-label="No icon"])').click();
    await choose('Crew 6');
    await until('the other group', async () => (await shown()).name === 'Crew 6');
    press(viewer, 'Use it').catch(() => {}); // the window closes before the click has finished
    const iconOf = async (name) =>
      (await ask('permissions:list-groups', { target: 'server', live: true })).find((each) => each.name === name).iconId;
    await until('the icon', async () => (await iconOf('Crew 5')) > 0);
    assert.equal(await iconOf('Crew 6'), 0);
  });

  await t.test('the icons close with the window for which one is chosen, and only with that', async () => {
    const openForm = async () => {
      await ask('app:open-channel-edit-window', { mode: 'create' });
      const form = await program.page('channel-edit');
      await press(form, 'Choose icon…');
      return form;
    };
    const close = async (form) => {
      press(form, 'Cancel').catch(() => {}); // the window closes before the click has finished
      await until('the end of the form', () => form.isClosed());
    };
    const form = await openForm();
    const viewer = await program.page('icon-viewer');
    await press(page, 'Icon of the group');
    await until('the icons for the group', async () => !viewer.url().includes('channel-edit'));
    await close(form);
    await sleep(500);
    assert.ok(!viewer.isClosed());
    await close(await openForm());
    await until('the end of the icons', () => viewer.isClosed());
  });

  await t.test('a question about a group never reaches another server', async () => {
    const open = () =>
      ask('app:open-permission-editor-window', { tab: 'server-group', groupId: groups[0].id });
    await open();
    await until('the group', async () => (await shown()).name === 'Crew 1');
    await choose('Crew 2');
    await until('another one', async () => (await shown()).name === 'Crew 2');
    await open();
    await until('the group again', async () => (await shown()).name === 'Crew 1');
    await press(page, 'Delete group');
    await page.waitForSelector('::-p-text(Delete the group “Crew 1”?)');
    const other = await startServer(t);
    assert.equal(await ask('connection:connect', { address: other.address, nickname: 'Mira' }), 'connected');
    const innocent = await ask('permissions:create-group', { target: 'server', name: 'Innocent' });
    assert.equal(innocent.id, groups[0].id);
    await press(page, 'Delete');
    await shows(page, 'body', 'This window belonged to a connection that no longer exists.');
    const left = await ask('permissions:list-groups', { target: 'server', live: true });
    assert.ok(left.some(({ name }) => name === 'Innocent'));
  });
});
