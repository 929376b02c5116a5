// Everyday actions in the real program, with clicks and keys like those of a user.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { hum } from './hum.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';

test('from the first start to goodbye', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const page = await program.page('main');

  await t.test('a new user sees the microphone level move, and connects', async () => {
    hum(t);
    await until('a level', () =>
      page.evaluate(() => Number(document.querySelector('[role=meter]')?.getAttribute('aria-valuenow')) > 30),
    );
    await write(page, 'Address', server.address);
    await write(page, 'Your name', 'Mira');
    await page.locator('.connect-form [type=submit]').click();
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  const friend = await startProgram(t, english);
  const hers = await friend.page('main');
  await hers.evaluate(() => {
    window.heard = [];
    window.kq.on(({ channel, args }) => channel === 'chat:on-message' && window.heard.push(args[0].text));
  });
  await ipc(hers, 'connection:connect', { address: server.address, nickname: 'Ana' });
  await page.waitForSelector('.tree-row[aria-label^="Ana"]');
  const mira = () =>
    hers.evaluate(async () => {
      const [root] = await window.kq.ipc('connection:get-tree', null);
      const find = (node) => (node.name === 'Mira' ? node : node.children?.map(find).find(Boolean));
      return find(root);
    });

  await t.test('they write to each other', async () => {
    await write(page, 'Message to Lobby', 'Hello [b]Ana[/b]');
    await page.keyboard.press('Enter');
    await until('the message', () => hers.evaluate(() => window.heard.includes('Hello [b]Ana[/b]')));
    await ipc(hers, 'chat:send-message', { channelId: 'ch-1', text: '<i>Hi</i> there' });
    await shows(page, '.chat-lines', '<i>Hi</i> there');
    const copied = await page.$eval('.chat-lines', (lines) => {
      getSelection().selectAllChildren(lines);
      const clipboardData = new DataTransfer();
      lines.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
      return clipboardData.types.map((type) => [type, clipboardData.getData(type).replace(/\d+:\d+.*/g, '…')]);
    });
    // the copied text has no colours and no avatars
    assert.deepEqual(copied, [['text/plain', 'Mira\n…\nHello Ana\nAna\n…\n<i>Hi</i> there']]);
  });

  await t.test('after a click beside the message, Enter still sends it, and opens no link', async () => {
    await ipc(hers, 'chat:send-message', { channelId: 'ch-1', text: 'https://example.org' });
    await page.waitForSelector('.chat-lines a');
    await ipc(hers, 'chat:send-message', { channelId: 'ch-1', text: 'one of many lines\n'.repeat(40) });
    await shows(page, '.chat-lines', 'one of many lines');
    const places = ['.chat-lines .message-text', '.voice-dock', '.to-end', '[aria-label="Master volume"]'];
    for (const place of [...places, '.greeting button']) {
      await write(page, 'Message to Lobby', place);
      await page.$eval('.chat-lines', (lines) => lines.scrollTo(0, 0));
      await page.locator(place).click();
      await page.waitForSelector('.chat-input-row textarea:not(:focus)');
      await page.keyboard.press('Enter');
      await until('the message', () => hers.evaluate((text) => window.heard.includes(text), place));
      await shows(page, '.chat-lines', place); // a new message of one's own scrolls to the end
    }
    // The other keys that write go on, too.
    await write(page, 'Message to Lobby', 'I amm');
    await page.locator('[aria-label="Master volume"]').click();
    for (const key of ['Backspace', ' ', ...'coming', 'Enter']) await page.keyboard.press(key);
    await until('the message', () => hers.evaluate(() => window.heard.includes('I am coming')));
    // With Tab the user chooses a place for the next Enter.
    await write(page, 'Message to Lobby', 'not yet');
    await page.click('.chat-lines .message-text');
    await page.keyboard.press('Tab');
    await page.focus('.chat-lines');
    await page.keyboard.press('Enter');
    await page.waitForSelector('.chat-lines a:focus');
    // A tab may lead to an old draft, which Enter does not send.
    await page.click('#chat-server-root');
    await page.click('#chat-ch-1');
    await page.keyboard.press('Enter');
    assert.equal(await page.$eval('.chat-input-row textarea', ({ value }) => value), 'not yet');
    await page.locator('.chat-input-row textarea').fill('');
  });

  await t.test('muting is shown to the user and to others, and typing goes on', async () => {
    await write(page, 'Message to Lobby', 'one');
    await press(page, 'Mute microphone everywhere');
    await shows(page, '.voice-dock', 'Microphone muted');
    await until('the flag', async () => (await mira()).flags.includes('input-muted'));
    // The message field must have the focus. If the mute button had it, the space would unmute the microphone.
    await page.keyboard.type(' moment');
    await page.keyboard.press('Enter');
    await until('the message', () => hers.evaluate(() => window.heard.includes('one moment')));
    assert.equal((await ipc(page, 'voice:get-state')).muted, true);
  });

  await t.test('an invitation leads into another channel, and not onto the server once more', async () => {
    const text = `tkqserver://${server.address}?channel=Quiet%20corner`;
    await ipc(hers, 'chat:send-message', { channelId: 'ch-1', text });
    await page.locator('.chat-lines a[href^=tkqserver]').click();
    await page.locator('.dialog .kq-btn-primary').click();
    await shows(page, '.voice-dock', 'Mira · Quiet corner');
    assert.equal((await ipc(page, 'connection:list')).connections.length, 1);
    await program.startAgain(text);
    await shows(page, '.notices', 'You are now in Quiet corner.'); // the program joins the channel without asking
  });

  await t.test('a double click leads into another channel', async () => {
    await page.locator('.tree-row[aria-label^="Games"]').click({ count: 2 });
    await shows(page, '.voice-dock', 'Mira · Games');
    await shows(page, '.chat-tab.active', 'Games');
  });

  await t.test('a poke gets a window of its own', async () => {
    const { clid } = (await mira()).meta;
    await ipc(hers, 'connection:poke', { clientId: clid, message: 'Coming?' });
    const poke = await program.page('poke-received');
    await shows(poke, '.poke li', 'Coming?');
    await press(poke, 'Reply: Ana');
    await shows(page, '.chat-tab.active', 'Ana');
    await until('the window to go', () => poke.evaluate(() => document.hidden));
    await page.locator('.chat-tab::-p-text(Games)').click();
  });

  await t.test('an answer goes to its person, whatever was open in the main window', async () => {
    const { clid } = (await mira()).meta;
    const question = async () => {
      await press(page, 'Change my name');
      await page.waitForSelector('.dialog input:focus');
    };
    const search = async () => {
      await page.keyboard.down('Control');
      await page.keyboard.press('k');
      await page.keyboard.up('Control');
      await page.waitForSelector('.jump input:focus');
    };
    const video = () => page.evaluate(() => document.querySelector('.channel-tree').requestFullscreen());
    const answers = async (open, text, answer) => {
      await open();
      await answer();
      await page.waitForSelector('.chat-input-row textarea:focus');
      assert.equal(await page.evaluate(() => document.fullscreenElement), null);
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
      await until('the answer', () => hers.evaluate((wanted) => window.heard.includes(wanted), text));
      await page.locator('.chat-tab::-p-text(Games)').click();
    };
    for (const open of [question, search, video]) {
      await ipc(hers, 'connection:poke', { clientId: clid, message: open.name });
      const poke = await program.page('poke-received');
      await shows(poke, '.poke li', open.name);
      await until('the window', () => poke.evaluate(() => !document.hidden));
      await answers(open, `beside a ${open.name}`, () => press(poke, 'Reply: Ana'));
    }
    await ipc(page, 'app:open-channel-tree-window');
    const tree = await program.page('channel-tree');
    const ana = await tree.waitForSelector('.tree-row[aria-label^="Ana"]');
    await answers(question, 'from the tree', () => ana.click({ count: 2 }));
    await ipc(page, 'app:close-channel-tree-window');
  });

  await t.test('a lost server is found again, and typing goes on', async () => {
    await write(page, 'Message to Games', 'half a ');
    await server.stop();
    await shows(page, '.status-bar', 'Reconnecting');
    const isToldOf = async () => (await page.$eval('.notices', ({ innerText }) => innerText)).includes('shut down');
    await until('the notice', isToldOf);
    await page.keyboard.type('sentence');
    await server.startAgain();
    await until('the connection', () => page.evaluate(() => document.querySelector('.status-bar').innerText.startsWith('Connected')));
    await page.waitForSelector('.tree-row.self');
    assert.equal(await isToldOf(), false);
    await page.keyboard.press('Enter');
    await shows(page, '.chat-lines', 'half a sentence');
  });

  await t.test('quitting asks, because a server would be left', async () => {
    await press(page, 'Close');
    await shows(page, '.dialog', 'Quit Talvori KQ?');
    await page.click('.dialog .kq-btn-danger').catch(() => {}); // the program may end before the click has finished
    assert.equal(await program.exit, 0);
  });
});

test('ways onto a server, and back', async (t) => {
  const config = join(mkdtempSync(join(tmpdir(), 'kq-e2e-')), 'server.json');
  t.after(() => rmSync(dirname(config), { recursive: true }));
  writeFileSync(config, JSON.stringify({ name: 'Harbour', password: 'secret', channels: [{ name: 'Lobby' }] }));
  const server = await startServer(t, config);
  const first = await startProgram(t, english);
  let page = await first.page('main');
  await page.waitForSelector('.app-shell');
  const confirm = () => page.locator('.dialog .kq-btn-primary').click();

  await t.test('a link fits into the field for the address, and shows all that it brings', async () => {
    const value = (name) => page.$eval(`[name=${name}]`, (field) => field.value);
    await page.locator('[name=address]').fill(`tkqserver://${server.address}?nickname=Guest&channel=Den&token=once`);
    // Runs the browser's commands for Ctrl+A, Ctrl+X and Ctrl+V.
    for (const command of ['SelectAll', 'Cut', 'Paste']) await page.keyboard.press('F13', { commands: [command] });
    await until('the key', async () => (await page.$('[name=privilegeKey]')) && (await value('privilegeKey')) === 'once');
    assert.deepEqual(await Promise.all(['address', 'nickname', 'defaultChannel'].map(value)), [server.address, 'Guest', 'Den']);
    assert.equal((await ipc(page, 'connection:list')).connections.length, 0);
  });

  await t.test('a link asks before it connects', async () => {
    await first.startAgain(`tkqserver://${server.address}?nickname=Mira`);
    await shows(page, '.dialog-facts', server.address);
    assert.equal((await ipc(page, 'connection:list')).connections.length, 0);
    await confirm();
  });

  await t.test('a wrong password is refused, the right one leads in, and all in one tab', async () => {
    await page.locator('.dialog [type=password]').fill('guess');
    await confirm();
    await shows(page, '.dialog .failure', 'password');
    await page.locator('.dialog [type=password]').fill('secret');
    await confirm();
    await shows(page, '.voice-dock', 'Mira · Lobby');
    await page.waitForSelector('.dialog', { hidden: true });
    assert.equal((await ipc(page, 'connection:list')).connections.length, 1);
  });

  await t.test('the password is asked for once', async () => {
    const [{ id }] = (await ipc(page, 'connection:list')).connections;
    const self = await page.$eval('.tree-row.self', ({ id: row }) => Number(row.replace('row-u-', '')));
    await ipc(page, 'connection:kick-client', { connectionId: id, clientId: self, reasonId: 5, reason: 'Too loud' });
    await shows(page, '.dialog', 'Too loud');
    await confirm();
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  await t.test('a favourite connects at the next start', async () => {
    const favourite = { label: 'Harbour', address: server.address, password: 'secret', nickname: 'Mira', autoConnect: true };
    await ipc(page, 'bookmarks:save', favourite);
    first.child.kill();
    assert.equal(await first.exit, 0);
    page = await (await startProgram(t, { ...english, home: first.home })).page('main');
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });
});

test('a password that is typed before its dialog opens goes into no message', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const config = join(folder, 'server.json');
  writeFileSync(config, JSON.stringify({ channels: [{ name: 'Lobby' }, { name: 'Vault', password: 'sesame' }] }));
  const server = await startServer(t, config);
  const page = await (await startProgram(t, english)).page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await write(page, 'Message to Lobby', 'half a ');
  server.child.kill('SIGSTOP'); // a slow line
  await page.locator(row('Vault')).click({ count: 2 });
  await page.keyboard.type('sesame');
  await page.keyboard.press('Enter');
  server.child.kill('SIGCONT');
  await page.waitForSelector('.dialog input:focus');
  assert.equal(await page.$eval('.chat-input-row textarea', ({ value }) => value), 'half a ');
  await page.keyboard.type('sesame');
  await page.keyboard.press('Enter');
  await shows(page, '.voice-dock', 'Mira · Vault');
});
