// The program is connected to several servers at once. Connections are lost and restored.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

test('every tab finds its way back into its channel', async (t) => {
  const servers = [await startServer(t), await startServer(t)];
  const program = await startProgram(t, { env: { LANG: 'en_GB.UTF-8' } });
  const page = await program.page('main');

  const connect = (more) => ipc(page, 'connection:connect', { newTab: true, ...more });
  for (const [server, defaultChannel] of [[0, ''], [1, 'Games/Chess'], [0, 'Quiet corner']])
    assert.equal(await connect({ address: servers[server].address, defaultChannel }), 'connected');

  const list = async () => (await ipc(page, 'connection:list')).connections;
  const channels = async () => {
    const found = [];
    for (const { id } of await list()) {
      const [root] = await ipc(page, 'connection:get-tree', { connectionId: id });
      const walk = (node) =>
        node.children?.forEach((child) => (child.flags?.includes('self') ? found.push(node.name) : walk(child)));
      walk(root);
    }
    return found.join(', ');
  };
  assert.equal(await channels(), 'Lobby, Chess, Quiet corner');

  for (const server of servers) await server.stop();
  await until('the loss of all', async () => (await list()).every(({ state }) => state === 'reconnecting'));
  for (const server of servers) await server.startAgain();
  await until('all tabs', async () => (await list()).every(({ state }) => state === 'connected'));
  assert.equal(await channels(), 'Lobby, Chess, Quiet corner');
});

test('a nickname and a link lead to a server, and each failure has its own message', async (t) => {
  const server = await startServer(t);
  const [host, port] = server.address.split(':');
  const directory = createServer((_, answer) =>
    answer.end(JSON.stringify({ ok: true, items: { 'our-place': { host, port } } })),
  ).listen(0, '127.0.0.1');
  await once(directory, 'listening');
  t.after(() => directory.close());

  const program = await startProgram(t, {
    args: [`tkqserver://${server.address}?nickname=Linked`],
    env: { LANG: 'en_GB.UTF-8' },
    services: { nicknames: `http://127.0.0.1:${directory.address().port}` },
  });
  const page = await program.page('main');
  await page.locator('.dialog .kq-btn-primary').click();
  const own = async () => (await ipc(page, 'connection:get-state')) === 'connected';
  await until('the server of the link', own);
  assert.equal((await ipc(page, 'connection:list')).connections[0].address, server.address);

  assert.equal(await ipc(page, 'connection:connect', { address: 'Our-Place', newTab: true }), 'connected');
  assert.deepEqual(await ipc(page, 'connection:connect', { address: 'nobodys-place', newTab: true }), {
    error: 'Server-Nickname „nobodys-place“ nicht gefunden',
  });
});

test('a password that is written while an attempt fails stays in its field', async (t) => {
  const silent = createSocket('udp4').bind(0, '127.0.0.1');
  await once(silent, 'listening');
  t.after(() => silent.close());
  const page = await (await startProgram(t, english)).page('main');
  const address = `127.0.0.1:${silent.address().port}`;
  await page.locator('[name=address]').fill(address);
  await page.locator('[name=nickname]').fill('Mira');
  await page.keyboard.press('Enter');
  await shows(page, '.connect-form', 'Connecting…');
  await page.locator('[name=password]').click();
  await shows(page, '.connect-form', 'The server does not answer');
  await page.keyboard.type('secret');
  const written = await page.$$eval('[name=address], [name=password]', (all) => all.map(({ value }) => value));
  assert.deepEqual(written, [address, 'secret']);
});

test('after a failed attempt, typing replaces the wrong address', async (t) => {
  const server = await startServer(t);
  const page = await (await startProgram(t, english)).page('main');
  const connect = (address) => ipc(page, 'connection:connect', { address, nickname: 'Mira', newTab: true });
  await connect(server.address);
  await connect('nowhere.invalid').catch(() => {});
  await page.locator('.server-tab:nth-child(2)').click();
  await shows(page, '.connect-form', 'nowhere.invalid cannot be looked up');
  await until('the address to be filled in', () =>
    page.$eval('[name=address]', (field) => field.selectionEnd === 'nowhere.invalid'.length),
  );
  await page.keyboard.type('elsewhere.invalid');
  assert.equal(await page.$eval('[name=address]', ({ value }) => value), 'elsewhere.invalid');
});

test('a wrong port is reported, and a message that was lost with the connection can be sent again', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, { env: { LANG: 'en_GB.UTF-8' } });
  const page = await program.page('main');
  assert.deepEqual(await ipc(page, 'connection:connect', { address: '127.0.0.1:9', newTab: true }), {
    error: 'Dort läuft kein Server',
  });
  // If the program cannot connect, it selects the wrong address in the address field. So the user can type another
  // one without deleting it first.
  await shows(page, '.connect-form .field:first-child', 'No server is running there');
  await until('the selection', () =>
    page.$eval('[name=address]', ({ selectionStart, selectionEnd }) => selectionEnd > selectionStart),
  );
  await page.keyboard.type(server.address);
  await page.locator('[name=nickname]').fill('Mira');
  await page.keyboard.press('Enter');
  const state = async () => (await ipc(page, 'connection:list')).connections.map((each) => each.state).join();
  await until('the right server', async () => (await state()) === 'connected');

  const texts = (selector) => page.$$eval(selector, (all) => all.map((each) => each.textContent));
  const write = async (text) => {
    await page.locator('.chat-input-row textarea').fill(text);
    await page.keyboard.press('Enter');
  };
  await write('Hello');
  await until('its arrival', async () => (await texts('.message:not(.unsent) .message-text')).includes('Hello'));
  assert.deepEqual(await texts('.unsent'), []);

  ipc(page, 'chat:send-message', { channelId: 'server', text: '!silence 15' }).catch(() => {});
  await new Promise((resolve) => setTimeout(resolve, 300));
  await write('Anybody there?');
  await until('its place', async () => String(await texts('.unsent .message-text')) === 'Anybody there?');
  await until('the loss', async () => (await state()) === 'reconnecting');
  assert.match((await texts('.unsent .failure'))[0], /^Perhaps not delivered/);
  await until('the way back', async () => (await state()) === 'connected');
  await page.locator('::-p-text(Send again)').click();
  await until('its arrival', async () =>
    (await texts('.message:not(.unsent) .message-text')).includes('Anybody there?'),
  );
  assert.deepEqual(await texts('.unsent'), []);

  // If connecting fails, only the connect window shows the error. The main window does not open a tab with the same
  // error.
  await ipc(page, 'app:open-connect-window');
  let form = await program.page('connect');
  const connectTo = async (address) => {
    await form.locator('.connect-form input').fill(address);
    form.keyboard.press('Enter').catch(() => {}); // the window may close before the key is released
  };
  await connectTo('127.0.0.1:9');
  await form.waitForSelector('[role=alert]');
  assert.equal(await state(), 'connected');
  await connectTo(server.address);
  await until('the second tab', async () => (await state()) === 'connected,connected');

  // If "new tab" is not ticked, a new connection replaces the active one. But if the attempt fails, the active
  // connection stays.
  await until('the end of the window', () => form.isClosed());
  await ipc(page, 'app:open-connect-window');
  form = await program.page('connect');
  await form.locator('.connect-buttons input').click();
  await connectTo('127.0.0.1:9');
  await form.waitForSelector('[role=alert]');
  assert.equal(await state(), 'connected');
  await connectTo(server.address);
  await until('the end of the window', () => form.isClosed());
  assert.equal(await state(), 'connected,connected');
});

test('neither a click nor a pasted link discards what was entered for a favourite', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  for (const [label, password] of [['Club', 'secret'], ['Harbour']])
    await ipc(main, 'bookmarks:save', { label, address: `${label}.example`, password });
  await ipc(main, 'app:open-dialog-window', { view: 'favorites' });
  const page = await program.page('dialog-favorites');
  await shows(page, '.side-item[aria-current=true]', 'Club');
  const values = () => page.$$eval('.editor-fields input', (fields) => fields.map(({ value }) => value));
  await page.$eval('.editor-fields label:nth-child(2) input', (field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text', 'tkqserver://club.example?channel=Chess');
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await until('the channel', async () => (await values()).includes('Chess'));
  assert.ok((await values()).includes('secret'));

  for (const [answer, next] of [['Keep writing', 'Club'], ['Discard', 'Harbour']]) {
    await page.locator('.side-item:not([aria-current=true])').click();
    await press(page, answer);
    await shows(page, '.side-item[aria-current=true]', next);
    assert.equal((await values()).includes('Chess'), next === 'Club');
  }
  await press(page, 'New');
  await page.keyboard.type('Friends'); // the name of the new favourite
  assert.equal((await values())[0], 'Friends');
});

test('a dialog for a password takes no words that the user is typing into the chat', async (t) => {
  const program = await startProgram(t, english);
  const config = join(program.home, 'server.json');
  writeFileSync(config, JSON.stringify({ password: 'secret' }));
  const [server, locked] = await Promise.all([startServer(t), startServer(t, config)]);
  const page = await program.page('main');
  const nickname = 'Mira';
  await ipc(page, 'connection:connect', { address: server.address, nickname });
  await ipc(page, 'bookmarks:save', { label: 'Harbour', address: locked.address, nickname });

  locked.child.kill('SIGSTOP'); // pauses the server that needs a password, so that it does not answer yet
  await page.locator('::-p-xpath(//button[.="Favorites"])').click();
  await page.locator('::-p-aria([name="Harbour"][role="menuitem"])').click();
  await page.waitForSelector('.server-tab:nth-child(2)');
  await page.locator('.server-tab:first-child').click();
  await page.locator('.chat-input-row textarea').click();
  const type = (text) => execFileSync('xdotool', ['type', '--delay', '40', text]);
  type('see ');
  locked.child.kill('SIGCONT');
  await until('the question', () => (type('you '), page.$('.dialog [type=password]')));
  type('at ten\n');
  assert.equal(await page.$eval('.dialog [type=password]', ({ value }) => value), '');
  await page.locator('.dialog [type=password]').fill('secret');
  await page.locator('.dialog .kq-btn-primary').click();
  await shows(page, '.server-tab.active', locked.address);
});

test('a slow login does not take the focus from another program', async (t) => {
  const server = await startServer(t);
  const elsewhere = await startProgram(t, english);
  const letter = await elsewhere.page('main');
  const field = '.connect-form input';
  await letter.waitForSelector(`${field}:focus`);
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-connect-window');
  const form = await program.page('connect');
  await form.locator('[name=address]').fill(server.address);
  await form.locator('[name=nickname]').fill('Mira');

  server.child.kill('SIGSTOP');
  await form.keyboard.press('Enter');
  await main.waitForSelector('.server-tab');
  execFileSync('xset', ['r', 'off']); // switches key repeat off: on a busy machine a short key press can seem long
  execFileSync('xdotool', ['windowactivate', '--sync', (await elsewhere.window('Talvori KQ')).id]);
  let words = '';
  const write = (more) => {
    execFileSync('xdotool', ['type', '--delay', '40', more]);
    words += more;
  };
  write('Dear ');
  server.child.kill('SIGCONT');
  await until('the connection', () => (write('all '), !program.windows().some(({ title }) => title.startsWith('Connect'))));
  write('of you');
  assert.equal(await letter.$eval(field, ({ value }) => value), words);
});
