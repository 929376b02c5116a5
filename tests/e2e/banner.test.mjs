// A server's banner and button are pictures from the web. The owner of that website learns the IP address of each
// user who loads them.
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { testOutside } from './outside.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

testOutside('without the banner, the picture of the button is not loaded either', fileURLToPath(import.meta.url), async (t, site) => {
  const web = await startServices(t, {}, site);
  let isWanted = false;
  const asked = [];
  web.answers['/button'] = (_, response) => {
    asked.push(isWanted);
    response.end();
  };
  const server = await startServer(t);
  const page = await (await startProgram(t, english)).page('main');
  await ipc(page, 'app:patch-view-preferences', { showHostBanner: false });
  assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname: 'Ana' }), 'connected');
  await page.locator('.tree-row.server').click();
  await ipc(page, 'connection:edit-server', {
    virtualserver_hostbutton_url: 'https://harbour.example/',
    virtualserver_hostbutton_gfx_url: `${web.address}/button`,
  });
  await shows(page, '.host-button', 'harbour.example');
  await sleep(1_000);
  isWanted = true;
  await ipc(page, 'app:patch-view-preferences', { showHostBanner: true });
  await until('its picture', () => asked.length > 0);
  assert.deepEqual(asked, [true]);
});
