// If the main window's page hangs for a few seconds or is reloaded, the microphone stays as the user wants it.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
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
  // If the page is empty, its own script reloads it once. The test switches that off, because here the program must
  // reload the page.
  await main.evaluate(() => {
    sessionStorage.setItem('talvori.window.mountReloaded', '1');
    document.getElementById('root').replaceChildren();
  });
  await loaded;
  await shows(main, '.voice-dock', 'Mira');
  assert.equal((await ipc(main, 'voice:get-state')).muted, false);
  assert.ok(!program.output.includes('the microphone is closed'));
});

test('a page that hangs neither delays the mute key nor undoes it later', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const hotkeys = [{ action: 'microphone-toggle', binding: 'f7' }];
  await ipc(main, 'app:patch-view-preferences', { hotkeys });
  await ipc(main, 'voice:configure-hotkey-actions', { actions: [{ id: 'microphone-toggle', binding: 'f7' }] });
  await ipc(main, 'voice:set-muted', false);
  await until('the focus', () => main.evaluate(() => document.hasFocus()));
  const busy = main.evaluate(() => { for (const end = Date.now() + 2500; Date.now() < end; ); });
  await sleep(300);
  const press = () => execFileSync('xdotool', ['key', 'F7']);
  press();
  await until('silence', () => program.output.includes('its keys close the microphone'), 1500);
  press(); // the user presses the key again, because the window does not react
  await busy;
  await sleep(500);
  const isMuted = async () => (await ipc(main, 'voice:get-state')).muted;
  assert.equal(await isMuted(), true);
  press();
  await until('the next key', async () => !(await isMuted()));
});
