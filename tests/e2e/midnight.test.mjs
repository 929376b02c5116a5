import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';

test("after midnight yesterday's messages show their day", async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  await ipc(page, 'chat:send-message', { channelId: 'ch-1', text: 'Good night' });
  await shows(page, '.chat-lines', 'Good night');

  const shown = () => page.evaluate(() => document.querySelector('.chat-lines .message time').innerText);
  const time = await shown();
  await page.evaluate(() => {
    const Today = Date;
    window.Date = class extends Today {
      constructor(...at) {
        super(...(at.length > 0 ? at : [Today.now() + 86_400_000]));
      }
    };
  });
  await until('the day', async () => (await shown()).length > time.length);
});
