// Texts, pictures and names from other users cannot harm the users who see them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { startSite } from './site.mjs';

test('strangers', async (t) => {
  const site = await startSite(t);
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const mira = await program.page('main');
  const mallory = await (await startProgram(t, english)).page('main');
  for (const [page, nickname] of [[mallory, 'Mallory'], [mira, 'Mira']]) {
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }
  await shows(mira, '.app-shell', 'Mallory');
  const say = (text) => ipc(mallory, 'chat:send-message', { channelId: 'ch-1', text });

  await t.test('a link tells nobody who reads it, until the reader wants its preview', async () => {
    // Records the page's requests for previews of links.
    await mira.evaluate(() => {
      window.previews = [];
      const way = window.qt.webChannelTransport;
      const send = way.send.bind(way);
      way.send = (text) => {
        if (text.includes('chat:get-link-preview')) window.previews.push(text);
        send(text);
      };
    });
    const previews = () => mira.evaluate(() => window.previews);
    await say(`Look: ${site.address}one [url=${site.address}two]https://bank.example[/url]`);
    await shows(mira, '.chat-lines', 'https://bank.example (elsewhere.example');
    await sleep(1_000);
    assert.deepEqual(await previews(), []);
    await press(mira, 'Show preview');
    await shows(mira, '.dialog', 'learns your IP address');
    await press(mira, 'Load this one');
    await until('the question about one link', async () => (await previews()).length === 1);
  });

  await t.test('people with look-alike names are told apart', async () => {
    await ipc(mallory, 'connection:set-own-nickname', { nickname: 'Mir\u0430' });
    await shows(mira, '.app-shell', 'Mir\u0430 · ');
    await ipc(mallory, 'connection:set-own-nickname', { nickname: 'Mal\u00adlory' });
    await until('the plain name', () => mira.evaluate(() => document.body.innerText.includes('Mallory')));
  });

  await t.test('an unsent message outlives its page', async () => {
    await write(mira, 'Message to Lobby', 'half a sentence');
    await until('the program to have it', async () =>
      Object.values(await ipc(mira, 'chat:get-drafts')).includes('half a sentence'),
    );
    const loaded = new Promise((done) => mira.once('load', done));
    mira.createCDPSession().then((devTools) => devTools.send('Page.crash')).catch(() => {});
    await loaded;
    await until('the sentence', () =>
      mira.evaluate(() => document.querySelector('.chat-input-row textarea')?.value === 'half a sentence').catch(() => false),
    );
  });
});
