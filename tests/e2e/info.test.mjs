// What users see of each other, of channels and of their connections, and how they tell others about themselves.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';

test('two people and what they know of each other', async (t) => {
  const miras = await startProgram(t, english);
  const anas = await startProgram(t, english);
  const config = join(miras.home, 'server.json');
  const channels = [{ name: 'Lobby', default: true }, { name: 'Talk', neededTalkPower: 50 }];
  writeFileSync(config, JSON.stringify({ name: 'Harbour', channels }));
  const server = await startServer(t, config);
  const [mira, ana] = await Promise.all([miras.page('main'), anas.page('main')]);
  for (const [page, nickname] of [[mira, 'Mira'], [ana, 'Ana']]) {
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }
  const idOf = (page, name) => page.$eval(row(name), ({ id }) => id.replace('row-', ''));

  await t.test('when a channel is edited, others see it in their panel', async () => {
    await ana.locator(row('Lobby')).click();
    await shows(ana, '.side-panel h2', 'Lobby');
    const channelId = await idOf(mira, 'Lobby');
    const change = { topic: 'Round three', description: 'Bring [b]boards[/b]', maxClients: 12 };
    assert.equal(await ipc(mira, 'connection:edit-channel', { channelId, ...change }), null);
    await shows(ana, '.side-panel', 'Round three');
    await shows(ana, '.side-panel', '2 of 12');
    await shows(ana, '.side-panel .description', 'Bring boards');
  });

  await t.test('a user who may not talk reads it, asks for the right, and gets it', async () => {
    await ipc(ana, 'connection:join-channel', { channelId: await idOf(ana, 'Talk') });
    await shows(ana, '.voice-dock', 'You may not talk here.');
    await shows(ana, '.voice-dock strong', 'Nobody hears you');
    await press(ana, 'Ask to talk…');
    await write(ana, 'What is it about?', 'A question');
    await ana.keyboard.press('Enter');
    await shows(ana, '.voice-dock', 'You have asked to talk.');

    await mira.locator(row('Ana')).click();
    await shows(mira, '.side-panel .states', 'wants to talk: A question');
    await press(mira, 'Let them talk');
    await until('the right to talk', () =>
      ana.evaluate(() => !/talk/.test(document.querySelector('.voice-dock-notes').innerText)),
    );
    await shows(mira, '.side-panel .states', 'may talk here');
  });

  await t.test('others see an away message until the user is back', async () => {
    await ana.locator('::-p-xpath(//button[.="Me"])').click();
    await ana.locator('::-p-aria([name="Away…"][role="menuitem"])').click();
    await write(ana, 'Message for the others', 'Coffee');
    await ana.keyboard.press('Enter');
    await shows(mira, '.side-panel .states', 'away: Coffee');
    await shows(ana, '.voice-dock', 'Away, so everything is muted here.');
    await press(ana, 'I am back');
    await until('her', () => mira.evaluate(() => !document.querySelector('.side-panel').innerText.includes('Coffee')));
    assert.equal((await ipc(ana, 'voice:get-state')).muted, false);
  });

  await t.test('the figures of a connection update themselves', async () => {
    await mira.locator('.side-panel dd .link-btn').click();
    const page = await miras.page('dialog-client-connection-info');
    await shows(page, 'h1', 'Ana');
    await page.waitForFunction(() => document.querySelector('.curve path')?.getAttribute('d').includes('L'));
  });
});

test('the names of people who talk stay visible, however the tree is scrolled', async (t) => {
  const program = await startProgram(t, english);
  const config = join(program.home, 'server.json');
  writeFileSync(config, JSON.stringify({ channels: [{ name: 'Lobby', default: true }] }));
  const server = await startServer(t, '--people', '40', '--talkers', '2', config);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Ada' });
  const heights = new Set();
  const named = (names) =>
    until(`"${names}" beside the microphone`, async () => {
      const [shown, height] = await page.$eval('.voice-dock', (dock) => [
        dock.querySelector('.voice-dock-line')?.innerText,
        dock.offsetHeight,
      ]);
      if (shown === names) heights.add(height);
      return shown === names;
    });
  const scrollTo = (part) => page.$eval('.channel-tree', (tree, to) => (tree.scrollTop = tree.scrollHeight * to), part);
  await scrollTo(0);
  await named('Talker 1, Talker 2');
  await scrollTo(1);
  await named('Ada · Lobby');
  await scrollTo(0);
  await page.locator(`${row('Lobby')} .tree-toggle`).click();
  await named('Talker 1, Talker 2');
  assert.equal(heights.size, 1, 'the tree moves with each word');
});
