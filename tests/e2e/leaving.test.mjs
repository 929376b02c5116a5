// Before the user leaves a server, the program warns about unread messages and other things that would be lost.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';

test('before leaving a server, the user is told what would be lost', async (t) => {
  const servers = [await startServer(t), await startServer(t)];
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  for (const { address } of servers) await ipc(page, 'connection:connect', { address, nickname: 'Mira', newTab: true });
  const { connections } = await ipc(page, 'connection:list');
  assert.equal(connections.length, 2);
  await ipc(page, 'connection:set-active', { connectionId: connections[0].id });
  await page.waitForSelector('.tree-row.self');
  const count = async () => (await ipc(page, 'connection:list')).connections.length;
  const keys = async (letter) => {
    await page.keyboard.down('Control');
    await page.keyboard.press(letter);
    await page.keyboard.up('Control');
  };
  const stays = async (reason) => {
    await shows(page, '.dialog', 'Disconnect from Talvori test server?');
    await shows(page, '.dialog', reason);
    await press(page, 'Cancel');
    await until('the closed question', () => page.evaluate(() => !document.querySelector('.dialog')));
    assert.equal(await count(), 2);
  };

  const message = 'notifytextmessage targetmode=1 msg=Psst target=1 invokerid=50 invokername=Ana invokeruid=ana=';
  const order = `!say 1 ${Buffer.from(message).toString('base64')}`;
  await ipc(page, 'chat:send-message', { connectionId: connections[0].id, channelId: 'server-root', text: order });
  await page.waitForSelector('.chat-tab.private.unread');
  const unread = 'Private messages are not kept. Not read yet: 1.';
  await keys('w');
  await stays(unread);
  await page.click('.server-tab.active .close');
  await stays(unread);
  await press(page, 'Disconnect');
  await stays(unread);

  // If a private conversation is open, Ctrl+W closes it and does not leave the server. The user is writing a message
  // to the channel, answers a private message in between, and then continues the first message.
  const field = () => page.$eval('.chat-input-row textarea', ({ ariaLabel, value }) => `${ariaLabel}: ${value}`);
  const isWriting = () => page.evaluate(() => document.activeElement.matches('.chat-input-row textarea'));
  await write(page, 'Message to Lobby', 'half a ');
  await page.click('.chat-tab.private button');
  await until('the field for the answer', isWriting);
  await page.keyboard.type('Yes');
  assert.equal(await field(), 'Message to Ana: Yes');
  await keys('w'); // Ctrl+W does not close a conversation while its message field contains text
  for (let i = 0; i < 'Yes'.length; i++) await page.keyboard.press('Backspace');
  assert.equal(await field(), 'Message to Ana: ');
  await keys('w');
  await until('the closed conversation', () => page.evaluate(() => !document.querySelector('.chat-tab.private')));
  await until('the field for the sentence', isWriting);
  await page.keyboard.type('sentence');
  assert.equal(await field(), 'Message to Lobby: half a sentence');
  assert.equal(await count(), 2);
  // The user has just closed the last private conversation with Ctrl+W. If they press Ctrl+W once too often, the
  // program asks before it leaves the server.
  await page.focus('.channel-tree');
  await keys('w');
  await stays('');

  await page.locator('.chat-input-row textarea').fill('half a sen');
  await page.click('.server-tab.active .close');
  await stays('has not been sent');
  await page.locator('.chat-input-row textarea').fill('');

  // Sends six files to a server that does not answer. That is more than the program transfers at the same time.
  servers[0].child.kill('SIGSTOP');
  const [{ children }] = await ipc(page, 'connection:get-tree');
  const [{ id: channelId }] = children;
  for (let i = 0; i < 6; i++) {
    const sourcePath = join(program.home, `${i}.bin`);
    writeFileSync(sourcePath, 'bytes');
    ipc(page, 'connection:upload-channel-file', { connectionId: connections[0].id, channelId, sourcePath }).catch(() => {});
  }
  await until('the files', async () => (await ipc(page, 'connection:get-losses', {})).files === 6);
  await keys('w');
  await shows(page, '.dialog', 'Files on their way: 6');
  await page.click('.dialog .kq-btn-danger');
  await until('the closed tab', async () => (await count()) === 1);
  servers[0].child.kill('SIGCONT');
  await keys('w');
  // The last tab closes without a question, since the user would lose nothing.
  await until('the other one', async () => (await count()) === 0);
});
