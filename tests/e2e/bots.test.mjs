// Music bots: everybody in the channel hears the music, and users with the right control it.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { downTo, openMenu, overhearMenus } from './menu.mjs';
import { startPerson } from './people.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { listen, pitch } from './sound.mjs';

// Two songs that the test can tell apart by their pitch. `hertz` is the lowest note of a song, and its highest note
// has little more than twice that frequency. So the notes of the two songs do not overlap.
const [low, high] = [
  ['Rain', 330],
  ['Doors', 1000],
].map(([title, hertz]) => ({
  title,
  hertz,
  url: `https://tunes.example/${title}?hertz=${hertz}&seconds=60`,
}));

async function pitchAt(person) {
  const stop = await listen(person.loudspeaker);
  await sleep(700);
  return pitch(await stop());
}
const hears = (person, { title, hertz }) =>
  until(`${person.name} hears ${title}`, async () => {
    const heard = await pitchAt(person);
    return heard > hertz * 0.95 && heard < hertz * 2.3;
  });
const hearsNothing = (person) =>
  until(`silence for ${person.name}`, async () => (await pitchAt(person)) === 0);

async function choose({ program, page }, name, line) {
  await overhearMenus(page);
  await page.locator(row(name)).click({ button: 'right' });
  await until('the menu', () => openMenu(program));
  execFileSync('xdotool', ['key', ...(await downTo(page, line)), 'Return']);
}

async function addSong(person, { url }) {
  await press(person.page, 'Add a song…');
  const form = await person.program.page('dialog-bot-add-song');
  await write(form, 'Address of the song', url);
  await press(form, 'Add');
  await until('the form to close', () => form.isClosed());
}

test('music for a channel', async (t) => {
  const server = await startServer(t);
  const [mira, ana] = [await startPerson(t, 'Mira'), await startPerson(t, 'Ana')];
  for (const person of [mira, ana]) assert.equal(await person.connect(server.address), 'connected');
  const both = [mira, ana];
  const playing = '.music-playlist-item.active';

  await t.test('a new bot plays the songs that it is given, for everybody', async () => {
    await choose(mira, 'Lobby', 'Create a music bot');
    await ana.page.locator(row('MusicBot')).click();
    // The new bot appears at once for the user who has created it.
    for (const { page } of both) await shows(page, '.music-bot-panel', 'Nothing to play yet');
    await addSong(mira, low);
    await addSong(mira, high);
    for (const { page } of both) await shows(page, '.music-playlist', high.title);
    await press(mira.page, 'Play');
    for (const person of both) {
      await hears(person, low);
      await shows(person.page, playing, low.title);
    }
  });

  await t.test('pause, another place and the next song hold for everybody', async () => {
    await press(mira.page, 'Pause');
    for (const person of both) await hearsNothing(person);
    await mira.page.focus('.player-position input');
    await mira.page.keyboard.press('Home'); // on a slow machine, the song has been playing for long
    for (let i = 0; i < 5; i++) await mira.page.keyboard.press('PageUp');
    for (const { page } of both) await shows(page, '.player-position', '0:3');
    await press(mira.page, 'Play');
    await press(mira.page, 'Next song');
    for (const person of both) {
      await hears(person, high);
      for (const part of [playing, '.now-playing']) await shows(person.page, part, high.title);
    }
  });

  await t.test('nobody hears a bot that was deleted', async () => {
    await mira.page.focus('.song');
    await mira.page.keyboard.press('Delete');
    await shows(mira.page, '.dialog', 'Remove');
    await press(mira.page, 'Remove');
    await until('the next song to be at hand', () => mira.page.$('.music-playlist ol li:only-child .song:focus'));
    await choose(mira, 'MusicBot', 'Delete…');
    await shows(mira.page, '.dialog', 'Delete the music bot');
    await press(mira.page, 'Delete');
    for (const person of both) {
      await person.misses('MusicBot');
      await hearsNothing(person);
    }
  });
});

test('a playlist says who may do what with it, and its bot keeps its settings', async (t) => {
  const server = await startServer(t, '--music');
  const [admin, guest] = [await startProgram(t, english), await startProgram(t, english)];
  const pages = [];
  for (const [program, nickname] of [
    [admin, 'Mira'],
    [guest, 'Jonas'],
  ]) {
    const page = await program.page('main');
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
    await page.locator(row('MusicBot')).click();
    await shows(page, '.music-playlist', 'Harbour');
    pages.push(page);
  }
  const [mira, jonas] = pages;
  const mayRemove = () =>
    jonas.evaluate(() => Boolean(document.querySelector('[aria-label="Remove “Harbour”"]')));
  await until('a guest who may not remove songs', async () => !(await mayRemove()));

  await press(mira, 'Manage…');
  const manager = await admin.page('dialog-bot-manage');
  const turnTo = (tab) => manager.locator(`[role=tab]::-p-text(${tab})`).click();
  await write(manager, 'Name of the music bot', ' of Thursday');
  await manager.locator('::-p-text(Take songs out once)').click();
  await press(manager, 'Save');
  await jonas.waitForSelector(row('MusicBot of Thursday'));

  await turnTo('Permissions');
  await press(manager, 'Somebody else…');
  await manager.locator('.dialog [type=search]').fill('jon');
  await manager.waitForSelector('.found-people [aria-current=true]');
  // If the search no longer matches the selected person, the selection is cleared.
  await manager.locator('.dialog [type=search]').fill('nobody');
  await press(manager, 'Add');
  await shows(manager, '.dialog', 'Choose somebody first.');
  // While the test fills in the search field, the focus may jump back to the "Add" button. The field then does not
  // contain the whole text, so the test fills it in again.
  await until('Jonas', async () => {
    if ((await manager.$eval('.dialog [type=search]', ({ value }) => value)) !== 'jon')
      await manager.locator('.dialog [type=search]').fill('jon');
    return manager.$('.found-people [aria-current=true]');
  });
  await press(manager, 'Add');
  await shows(manager, '.person-choice', 'Jonas');
  await write(manager, 'Power to remove songs', '75');
  await manager.keyboard.press('Enter');
  await manager.waitForSelector('.playlist-permission.is-set');
  await jonas.locator(row('Lobby')).click();
  await jonas.locator(row('MusicBot of Thursday')).click();
  await until('a guest who may remove songs', mayRemove);

  // The user changes a number and restores it, and then changes another number. They close the window before the
  // server has answered. The program must warn them, and all changes must still reach the server. The server is slow:
  // if it did not answer at all, the connection would end after 6 s.
  const order = (text) => ipc(mira, 'chat:send-message', { channelId: 'server', text });
  await order('!jitter 4000');
  for (const [power, number] of [
    ['remove', '50'],
    ['remove', '75'],
    ['add', '60'],
  ]) {
    await manager.locator(`::-p-aria([name="Power to ${power} songs"][role="textbox"])`).fill(number);
    await manager.keyboard.press('Enter');
  }
  await press(manager, 'Close');
  await shows(manager, '.dialog', 'Not everything is done yet');
  await order('!jitter 0');
  await press(manager, 'Cancel');
  const botId = await mira.$eval(row('MusicBot of Thursday'), ({ id }) => id.match(/u-\d+/)[0]);
  const [client] = await ipc(mira, 'bot:list-permission-clients', { botId });
  const powers = async () =>
    Object.values((await ipc(mira, 'bot:get-permissions', { botId, client: String(client) })).clientPermissions);
  await until('the last change', async () => (await powers()).includes(60));
  assert.deepEqual((await powers()).sort(), [60, 75]);

  await turnTo('Playlists');
  await manager.locator('[role=row]::-p-text(Jukebox)').click();
  await press(manager, 'Delete…');
  await shows(manager, '.dialog', 'MusicBot of Thursday plays it');
  await manager.locator('.dialog .kq-btn-danger').click();
  for (const page of pages) await shows(page, '.music-playlist', 'no playlist any more');
});

test("a playlist's number that was lost with the line is no longer shown once the user is back", async (t) => {
  const server = await startServer(t, '--music');
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await page.locator(row('MusicBot')).click();
  await press(page, 'Manage…');
  const manager = await program.page('dialog-bot-manage');
  await manager.locator('[role=tab]::-p-text(Permissions)').click();
  const field = '::-p-aria([name="Power needed to delete this playlist"][role="textbox"])';
  const shown = () => manager.$eval(field, ({ value }) => value);
  await manager.waitForSelector(field);
  const before = await shown();
  server.child.kill('SIGSTOP');
  await manager.locator(field).fill('22');
  await manager.keyboard.press('Enter');
  server.child.kill('SIGKILL');
  await shows(manager, '.playlist-permissions', 'Not connected to a server');
  assert.equal(await shown(), '22');
  await server.startAgain();
  await until('the number that the server has', async () => (await shown()) === before);
});

test('a user who controls the bot while writing goes on writing, and a double click pauses it', async (t) => {
  const server = await startServer(t, '--music');
  const page = await (await startProgram(t, english)).page('main');
  await page.waitForSelector('.app-shell');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await page.locator(row('MusicBot')).click();
  await shows(page, '.music-playlist-item.active', 'Rain');
  const written = () => page.$eval('.chat-input-row textarea', ({ value }) => value);

  await page.locator('.chat-input-row textarea').click();
  await press(page, 'Next song');
  await shows(page, '.music-playlist-item.active', 'Two Doors');
  await page.keyboard.type('this one is good ');
  await page.locator('.music-playlist li:last-child .song').click();
  await shows(page, '.music-playlist-item.active', 'Harbour');
  await page.keyboard.type('and this one, too');
  assert.equal(await written(), 'this one is good and this one, too');
  await shows(page, '.music-playlist-item.active', 'Harbour');

  await press(page, 'Pause');
  await page.waitForSelector('::-p-aria([name="Play"][role="button"])');
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  const botId = await page.$eval(row('MusicBot'), ({ id }) => id.match(/u-\d+/)[0]);
  assert.equal((await ipc(page, 'connection:load-bot-info', { botId })).playerState, 3);
});

test('an order for a bot reaches its own server, whatever tab is active by then', async (t) => {
  const servers = [await startServer(t, '--music'), await startServer(t, '--music')];
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  const tabs = [];
  for (const { address } of servers) {
    await ipc(page, 'connection:connect', { address, nickname: 'Mira', newTab: true });
    tabs.push((await ipc(page, 'connection:list')).activeConnectionId);
  }
  const bots = await Promise.all(
    tabs.map(async (connectionId) => {
      const find = (node) => (node.type === 'bot' ? node : node.children?.map(find).find(Boolean));
      return find((await ipc(page, 'connection:get-tree', { connectionId }))[0]).id;
    }),
  );
  assert.notEqual(tabs[0], tabs[1]);
  assert.equal(bots[0], bots[1], 'both go by the same number');
  const stateAt = (at) => ipc(page, 'connection:load-bot-info', { connectionId: tabs[at], botId: bots[at] });
  const turnTo = (at) => ipc(page, 'connection:set-active', { connectionId: tabs[at] });

  await turnTo(0);
  await page.locator(row('MusicBot')).click();
  await page.waitForSelector('.player-deck');
  await press(page, 'Add a song…');
  const form = await program.page('dialog-bot-add-song');
  await write(form, 'Address of the song', high.url);
  await page.evaluate((connectionId) => {
    document.querySelector('[aria-label="Pause"]').click();
    return window.kq.ipc('connection:set-active', { connectionId });
  }, tabs[1]);
  await press(form, 'Add');
  await until('the pause and the song', async () => {
    const { playerState, playlist } = await stateAt(0);
    return playerState === 3 && playlist.length === 5;
  });
  const other = await stateAt(1);
  assert.deepEqual([other.playerState, other.playlist.length], [2, 4]);
});

test('a file of the channel becomes a song', async (t) => {
  const server = await startServer(t, '--music');
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await page.locator(row('MusicBot')).click();
  await page.waitForSelector('.player-deck');
  await press(page, 'Add files of the channel…');
  const files = await program.page('channel-files');
  const channelId = new URLSearchParams(files.url().split('?').pop()).get('channelId');
  for (const name of ['Harvest.ogg', 'letter.txt']) {
    const file = { channelId, path: '/', name, data: [1, 2, 3] };
    assert.equal(await ipc(page, 'connection:upload-channel-file', file), null);
  }
  await files.locator('.table-body ::-p-text(Harvest.ogg)').click();
  assert.equal(await files.$('.table-body ::-p-text(letter.txt)'), null);
  await press(files, 'Add to the playlist');
  await until('the window to close', () => files.isClosed());
  await shows(page, '.music-playlist', 'Harvest.ogg');
});
