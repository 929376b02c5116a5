// A page that comes back soon has not been missed.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';

test('a page that is loaded again within seconds leaves the microphone open', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  await ipc(main, 'voice:set-muted', false);
  const loaded = new Promise((done) => main.once('load', done));
  // The page itself also tries once to help a window that came up empty.
  await main.evaluate(() => {
    sessionStorage.setItem('talvori.window.mountReloaded', '1');
    document.getElementById('root').replaceChildren();
  });
  await loaded;
  await shows(main, '.voice-dock', 'Mira');
  assert.equal((await ipc(main, 'voice:get-state')).muted, false);
  assert.ok(!program.output.includes('the microphone is closed'));
});
