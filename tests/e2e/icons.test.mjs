// One user uploads an avatar and icons, the other sees them.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, row } from './reading.mjs';
import { startServer } from './server.mjs';

// The bytes of a PNG in a single colour, drawn by the page.
const drawn = (page, colour, side) =>
  page.evaluate(
    async (fill, size) => {
      const canvas = new OffscreenCanvas(size, size);
      const context = canvas.getContext('2d');
      context.fillStyle = fill;
      context.fillRect(0, 0, size, size);
      return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
    },
    colour,
    side,
  );

// The colour in the middle of an <img>. A picture that cannot be loaded has no colour, so it fails the test.
const colourOf = (page, selector) =>
  page.evaluate(async (wanted) => {
    const image = document.querySelector(wanted);
    if (!image?.complete || !image.naturalWidth) return null;
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    context.drawImage(image, 0, 0, 1, 1);
    return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)].map((part) => Math.round(part / 51) * 51).join(' ');
  }, selector);

test('others see a new avatar and a new icon', async (t) => {
  const programs = [await startProgram(t, english), await startProgram(t, english)];
  const config = join(programs[0].home, 'server.json');
  writeFileSync(config, JSON.stringify({ name: 'Harbour', channels: [{ name: 'Lobby', default: true }] }));
  const server = await startServer(t, config);
  const [mira, ana] = await Promise.all(programs.map((program) => program.page('main')));
  for (const [page, nickname] of [[mira, 'Mira'], [ana, 'Ana']]) {
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }

  assert.ok((await ipc(mira, 'connection:upload-avatar', { data: await drawn(mira, '#f00', 900) })).avatarHash);
  const { iconId } = await ipc(mira, 'icons:upload', { data: await drawn(mira, '#0f0', 16) });
  const channelId = await mira.$eval(row('Lobby'), ({ id }) => id.replace('row-', ''));
  assert.equal(await ipc(mira, 'connection:edit-channel', { channelId, iconId }), null);

  const seesBoth = async (page) => {
    await until('the icon in the tree', async () => (await colourOf(page, `${row('Lobby')} .server-icon img`)) === '0 255 0');
    await page.locator(row('Mira')).click();
    await until('her face in the panel', async () => (await colourOf(page, '.side-panel .avatar img')) === '255 0 0');
  };
  await seesBoth(ana);

  // Ana's program is killed, but the icon and Mira's avatar stay on its disk. Then Mira deletes the icon from the
  // server. When Ana's program starts again, it must show both pictures from its disk.
  programs[1].child.kill('SIGKILL');
  await programs[1].exit;
  assert.equal(await ipc(mira, 'icons:delete', { iconId }), null);
  const again = await (await startProgram(t, { ...english, home: programs[1].home })).page('main');
  await again.waitForSelector('.app-shell');
  assert.equal(await ipc(again, 'connection:connect', { address: server.address, nickname: 'Ana' }), 'connected');
  await seesBoth(again);
});
