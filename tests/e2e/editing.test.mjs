// Two people on one server: each sees what the other one changes and writes, and that they are typing.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { hear, ipc, shell, startProgram, until } from './program.mjs';
import { english, press, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';

async function start(t, name, server) {
  const program = await startProgram(t, english);
  const page = await program.page('main');
  const ask = (channel, payload) => ipc(page, channel, payload);
  const connect = (more) => ask('connection:connect', { address: server.address, nickname: name, ...more });
  await page.waitForSelector('.app-shell');
  assert.equal(await connect(), 'connected');
  await page.waitForSelector('.tree-row.self');
  return { name, program, page, ask, connect };
}

const tab = (page, name) => page.locator(`::-p-aria([name="${name}"][role="tab"])`).click();

async function rewrite(page, label, text) {
  await page.locator(`::-p-aria([name="${label}"])`).fill(text);
}

// Clicks "Save" and waits for the window to close, which may happen before the click has finished.
const save = async (program, page) => {
  const label = await page.evaluate(() => window.kq.label);
  await press(page, 'Save').catch(() => {});
  await until(`${label} to close`, async () =>
    (await program.browser.pages()).every((each) => !each.url().includes(`#${label}`)),
  );
};

test('editing together', async (t) => {
  const server = await startServer(t);
  const mira = await start(t, 'Mira', server);
  const ana = await start(t, 'Ana', server);
  const channelId = (await mira.ask('connection:get-tree'))[0].children.find(({ name }) => name === 'Lobby').id;

  await t.test('the server gets another name', async () => {
    await mira.ask('app:open-server-edit-window', {});
    const form = await mira.program.page('server-edit');
    await rewrite(form, 'Name', 'Harbour Lights');
    // Rules that are pasted and too long stay whole, so that the user can shorten them.
    await form.locator('::-p-aria([name="Welcome message"])').click({ count: 3 });
    await form.evaluate((text) => document.execCommand('insertText', false, text), 'Be kind. '.repeat(114));
    await press(form, 'Save');
    await shows(form, '.complaint', 'Characters to remove: 2');
    await rewrite(form, 'Welcome message', 'Be kind.');
    await save(mira.program, form);
    await ana.page.waitForSelector(row('Harbour Lights'));
  });

  await t.test('the server gets a password, and loses it again', async () => {
    for (const isSet of [true, false]) {
      await mira.ask('app:open-server-edit-window', {});
      const form = await mira.program.page('server-edit');
      if (isSet) await rewrite(form, 'Password', 'open sesame');
      else await press(form, 'Remove');
      await save(mira.program, form);
      await until(`a password: ${isSet}`, async () => {
        const { virtualserver_flag_password: flag } = await ana.ask('connection:get-editable-server-properties');
        return flag === isSet;
      });
    }
  });

  await t.test('no guest becomes an administrator by a wrong choice, and nobody is locked out', async () => {
    await mira.ask('app:open-server-edit-window', {});
    const form = await mira.program.page('server-edit');
    await form.locator('::-p-aria([name="Maximum number of people"])').fill('1');
    await form.locator('::-p-aria([name="Places kept free"])').fill('1');
    const choose = async (group, label, option) => {
      await tab(form, group);
      const choice = await form.evaluateHandle(
        (start) =>
          [...document.querySelectorAll('.field')]
            .find((each) => each.innerText.startsWith(start))
            .querySelector('button'),
        label,
      );
      await choice.click();
      await form.locator(`[role=option]::-p-text(${option})`).click();
    };
    await choose('Appearance', 'Show the message', 'In a window; nobody gets in');
    await choose('Rules', 'Server group of guests', 'Server Admin');
    await press(form, 'Save');
    await shows(form, '.dialog', 'Whoever leaves cannot come back');
    await shows(form, '.dialog', 'The server shows its message and lets nobody in');
    await shows(form, '.dialog', 'All places are kept free');
    await shows(form, '.dialog', 'gets the group “Server Admin”');
    await press(form, 'Cancel');
    const { virtualserver_maxclients } = await mira.ask('connection:get-editable-server-properties');
    assert.ok(virtualserver_maxclients > 1);
    press(form, 'Cancel').catch(() => {}); // the window closes before the click has finished
    await until('its end', () => mira.program.windows().length === 1);
  });

  await t.test('a channel: name, topic and who may join it', async () => {
    const changes = await hear(ana.page, 'connection:on-tree-patched');
    await mira.ask('app:open-channel-edit-window', {
      mode: 'edit',
      channelId,
      name: 'Lobby',
    });
    const form = await mira.program.page('channel-edit');
    await rewrite(form, 'Name', 'Pier');
    await rewrite(form, 'Topic', 'Ships and tides');
    await tab(form, 'Who may do what');
    await rewrite(form, 'Join', '5');
    await save(mira.program, form);
    await ana.page.waitForSelector(row('Pier'));
    assert.ok((await changes()).length > 0);
    const seen = await ana.ask('connection:get-channel-edit-details', {
      channelId,
      refresh: true,
    });
    assert.deepEqual([seen.topic, seen.neededPowers.join], ['Ships and tides', 5]);
  });

  await t.test('if two people change the same, the second is warned before replacing it', async () => {
    await mira.ask('app:open-channel-edit-window', { mode: 'edit', channelId, name: 'Pier' });
    const form = await mira.program.page('channel-edit');
    await rewrite(form, 'Topic', 'Sails');
    // a second administrator changes the topic at the same time
    await mira.ask('connection:edit-channel', { channelId, topic: 'Anchors' });
    const topic = async () =>
      (await ana.ask('connection:get-channel-edit-details', { channelId, refresh: true })).topic;
    await press(form, 'Save');
    await shows(form, '.failure', 'Topic: now “Anchors”, yours “Sails”');
    assert.equal(await topic(), 'Anchors');
    await rewrite(form, 'Password', 'ahoy');
    await mira.ask('connection:edit-channel', { channelId, password: 'no entry' });
    await press(form, 'Save');
    await shows(form, '.failure', 'Password: now “••••”, yours “••••”');
    await press(form, 'Remove');
    await save(mira.program, form);
    assert.equal(await topic(), 'Sails');
  });

  await t.test('what is not saved stays when the desktop closes its window, until the user has answered', async () => {
    const open = () => mira.ask('app:open-channel-edit-window', { mode: 'edit', channelId, name: 'Pier' });
    const close = () => mira.program.closeWindow('Edit channel: Pier');
    const isClosed = () => mira.program.windows().length === 1;
    await open();
    const form = await mira.program.page('channel-edit');
    await rewrite(form, 'Topic', 'Lost?');
    await mira.program.window('Edit channel: Pier'); // on a busy machine the window appears late
    // While the desktop is still placing the window, it ignores the request to minimize it. So the test repeats the
    // request.
    await until('its rest', () => shell(form, 'window|minimize').then(() => shell(form, 'window|is_minimized')));
    await close();
    await press(form, 'Keep writing');
    assert.equal(await shell(form, 'window|is_minimized'), false);
    assert.equal(await form.$eval('::-p-aria([name="Topic"])', ({ value }) => value), 'Lost?');
    for (const _ of 'twice') await close();
    await form.waitForSelector('.dialog'); // a busy program asks late
    assert.equal(await form.$$eval('.dialog', (all) => all.length), 1);
    press(form, 'Discard').catch(() => {}); // the window closes before the click has finished
    await until('its end', isClosed);
    await open();
    await (await mira.program.page('channel-edit')).waitForSelector('.small-form input');
    await close();
    await until('its end', isClosed);

    // Some settings are stored when their field loses the focus. Closing the window stores them, too, and asks no
    // question.
    await mira.ask('app:open-settings-window', {});
    await rewrite(await mira.program.page('settings'), 'Message others see when you leave', 'Ahoy');
    await mira.program.closeWindow('Settings');
    await until('its end', isClosed);
    assert.equal(await mira.ask('connection:get-quit-message'), 'Ahoy');
  });

  await t.test('the next form opens once the one before it is stored', async () => {
    const open = (id, name) =>
      mira.ask('app:open-channel-edit-window', { mode: 'edit', channelId: id, name });
    await open(channelId, 'Pier');
    const form = await mira.program.page('channel-edit');
    await rewrite(form, 'Topic', 'Ropes');
    server.child.kill('SIGSTOP'); // the server is paused, so it does not answer
    try {
      await press(form, 'Save');
      await open('ch-2', 'Next');
      await shows(form, '.dialog', 'Discard');
    } finally {
      server.child.kill('SIGCONT');
    }
    const isThere = () => form.evaluate(() => location.hash.includes('ch-2') && document.querySelector('input')?.value);
    await until('the next form', async () => (await isThere()) === 'Games');
    await mira.program.closeWindow('Edit channel: Next');
    await until('its end', () => mira.program.windows().length === 1);
  });

  await t.test('a number that does not fit stays where it was typed, and keeps the form from being sent', async () => {
    await mira.ask('app:open-channel-edit-window', { mode: 'edit', channelId, name: 'Pier' });
    const form = await mira.program.page('channel-edit');
    await tab(form, 'Sound and limits');
    await form.locator('::-p-aria([name="Quality (0 to 10)"])').click({ count: 3 });
    // inserts the text at once, like pasting
    await form.evaluate(() => document.execCommand('insertText', false, '1.000'));
    await press(form, 'Save');
    await shows(form, '.complaint', 'Whole numbers only');
    await rewrite(form, 'Quality (0 to 10)', '15');
    await tab(form, 'General');
    await press(form, 'Save');
    await until('the wrong number', () => form.evaluate(() => document.activeElement.value === '15'));
    await shows(form, '.complaint', 'From 0 to 10');
    await rewrite(form, 'Quality (0 to 10)', '9');
    await save(mira.program, form);
    const seen = await mira.ask('connection:get-channel-edit-details', { channelId, refresh: true });
    assert.equal(seen.codecQuality, 9);
  });

  await t.test('its icon, chosen in a window of its own', async () => {
    await mira.ask('app:open-channel-edit-window', { mode: 'edit', channelId, name: 'Pier' });
    const form = await mira.program.page('channel-edit');
    await form.locator('.icon-field button').click();
    const icons = await mira.program.page('icon-viewer');
    await icons.locator('.icon-tile:not([aria-label="No icon"])').click();
    press(icons, 'Use it').catch(() => {}); // the window closes before the click has finished
    await form.waitForSelector('.icon-field-shown img, .icon-field-shown svg:not(.lucide-image-off)');
    await save(mira.program, form);
    const { iconId } = await ana.ask('connection:get-channel-edit-details', { channelId, refresh: true });
    assert.ok(iconId > 0);
  });

  await t.test('its description', async () => {
    await mira.ask('app:open-channel-description-window', { channelId });
    const form = await mira.program.page('channel-description');
    await form.locator('::-p-aria([name="Description"])').click();
    // inserts the text at once, like pasting
    await form.evaluate(() => document.execCommand('insertText', false, 'x'.repeat(8200)));
    await press(form, 'Save');
    await shows(form, '.complaint', 'Too long. Characters to remove: 8');
    await rewrite(form, 'Description', '[b]Welcome[/b] aboard');
    await form.waitForSelector('.markup-preview b');
    await save(mira.program, form);
    const { description } = await ana.ask('connection:refresh-channel-info', {
      channelId,
    });
    assert.equal(description, '[b]Welcome[/b] aboard');

    const seen = async (person) => (await person.ask('connection:get-channel-edit-details', { channelId, refresh: true })).description;
    await mira.ask('connection:edit-channel', { channelId, neededPowers: { descriptionView: 70 } });
    assert.equal(await seen(mira), '[b]Welcome[/b] aboard');
    // Ana may not see the description, so her program does not know it and returns null. If it returned '', saving
    // the form would delete the description.
    assert.equal(await seen(ana), null);
  });

  await t.test('each sees the other type', async () => {
    const talkTo = (other) => `textarea[aria-label="Message to ${other}"]`;
    await mira.page.locator(row('Ana')).click({ count: 2 });
    await mira.page.locator(talkTo('Ana')).fill('Hi');
    await mira.page.keyboard.press('Enter');
    await ana.page.locator('.chat-tab.private button').click();
    await ana.page.type(talkTo('Mira'), 'Hel');
    await shows(mira.page, '.typing', 'Ana is typing');
    await mira.page.type(talkTo('Ana'), 'Are');
    await shows(ana.page, '.typing', 'Mira is typing');
    await ana.page.type(talkTo('Mira'), 'lo');
    await ana.page.keyboard.press('Enter');
    await until('the end of it', () => mira.page.$eval('.typing', ({ innerText }) => innerText === ''));
  });

  await t.test('a reloaded page shows their conversation again, until it is closed', async () => {
    const loaded = new Promise((done) => mira.page.once('load', done));
    (await mira.page.createCDPSession()).send('Page.crash').catch(() => {});
    await loaded;
    await shows(mira.page, '.chat-tab.private', 'Ana');
    await mira.page.locator('.chat-tab.private button').click();
    await shows(mira.page, '.chat-lines', 'Hello');
    await mira.page.locator('.chat-tab.private .close').click();
    await until('its end', async () => (await mira.ask('chat:get-open-conversations', {})).length === 0);
  });

  await t.test('messages sent while a user was away appear once', async () => {
    const say = (person, text) => person.ask('chat:send-message', { channelId, text });
    const read = (person) => person.page.$$eval('.message-text', (all) => all.map(({ innerText }) => innerText.trim()));
    const reads = (person, ...texts) =>
      until(`${person.name} to read ${texts}`, async () => String(await read(person)) === String(texts)).catch(
        async () => assert.deepEqual(await read(person), texts),
      );
    for (const { page } of [mira, ana]) await tab(page, 'Pier');
    await say(ana, 'one');
    await say(mira, 'two');
    await reads(ana, 'one', 'two');

    const clientId = Number((await mira.page.$eval(row('Ana'), ({ id }) => id)).replace('row-u-', ''));
    await mira.ask('connection:kick-client', {
      clientId,
      reasonId: 5,
      reason: '',
    });
    await mira.page.waitForSelector(row('Ana'), { hidden: true });
    await say(mira, 'three');
    await ana.page.waitForSelector('.dialog');
    await until('the message to be closed', async () => {
      await sleep(150); // without the pause, the program would take the next key press for a held key
      // closes the dialog; repeated, because a new dialog ignores keys in its first second
      await ana.page.keyboard.press('Escape');
      return (await ana.page.$('.dialog')) === null;
    });
    const { activeConnectionId } = await ana.ask('connection:list');
    assert.equal(await ana.connect({ reconnect: activeConnectionId }), 'connected');
    await say(mira, 'four');
    await reads(ana, 'one', 'two', 'three', 'four');

    await mira.page.focus('.chat-lines');
    for (const key of ['Delete', 'ArrowUp', 'Enter']) await mira.page.keyboard.press(key);
    await press(mira.page, 'Delete message');
    await reads(mira, 'one', 'two', 'four');
    await ana.ask('connection:disconnect', {});
    await ana.page.waitForSelector('.welcome');
    assert.equal(await ana.connect(), 'connected');
    await tab(ana.page, 'Pier');
    await reads(ana, 'one', 'two', 'four');
  });

  await t.test('channels change their places', async () => {
    const order = () =>
      ana.page.$$eval('.tree-row.channel .tree-name', (rows) => rows.map(({ innerText }) => innerText));
    const before = await order();
    await mira.page.locator(row('Pier')).click();
    await mira.page.keyboard.down('Alt');
    await mira.page.keyboard.press('ArrowDown');
    await mira.page.keyboard.up('Alt');
    await until('another order', async () => String(await order()) !== String(before));
    assert.ok((await order()).indexOf('Pier') > before.indexOf('Pier'));
  });

  await t.test('several channels are made in one go, one below the other', async () => {
    await mira.ask('app:open-channel-edit-window', { mode: 'create' });
    const form = await mira.program.page('channel-edit');
    await form.waitForSelector('input');
    await form.locator('[aria-haspopup][aria-label="Lifetime"]').click();
    await form.locator('::-p-aria([name="Permanent"][role="option"])').click();
    const isEmpty = () => form.evaluate(() => document.activeElement.matches('input') && !document.activeElement.value);
    await rewrite(form, 'Name', 'Deck 1');
    await press(form, 'Create and add another');
    for (const name of ['Deck 2', 'Deck 3']) {
      await until('room for the next one', isEmpty);
      await form.keyboard.type(name);
      await form.keyboard.press('Enter');
    }
    await ana.page.waitForSelector(row('Deck 3'));
    const channels = (await ana.ask('connection:get-tree'))[0].children.map(({ name }) => name);
    assert.deepEqual(channels.slice(-3), ['Deck 1', 'Deck 2', 'Deck 3']);
  });

  await t.test('what was written for one server never reaches the next one in the same tab', async () => {
    const windows = {
      'channel-edit': ['Topic', { mode: 'edit', channelId }],
      'channel-description': ['Description', { channelId }],
      'server-edit': ['Name', {}],
    };
    const forms = [];
    for (const [label, [field, of]] of Object.entries(windows)) {
      await mira.ask(`app:open-${label}-window`, of);
      const form = await mira.program.page(label);
      await rewrite(form, field, 'For the harbour');
      forms.push(form);
    }
    await mira.ask('app:open-channel-files-window', { channelId, channelName: 'Pier' });
    const files = await mira.program.page('channel-files');
    await shows(files, 'body', 'Pier');
    const other = await startServer(t);
    assert.equal(await mira.connect({ address: other.address }), 'connected');
    await shows(files, 'body', 'This window belonged to a connection that no longer exists.');
    for (const form of forms) {
      await press(form, 'Save');
      await shows(form, '.failure', 'This window belonged to a connection that no longer exists.');
    }
    const seen = await mira.ask('connection:get-channel-edit-details', { channelId, refresh: true });
    assert.notEqual(seen.topic, 'For the harbour');
    assert.notEqual(seen.description, 'For the harbour');
  });
});
