// The user chooses a camera, sees himself, and then others do. The engine plays the cameras.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const env = { ...english.env, QTWEBENGINE_CHROMIUM_FLAGS: '--use-fake-device-for-media-stream=device-count=3' };

test('one of several cameras is shown', async (t) => {
  const server = await startServer(t, '--video');
  const [mira, ana] = await Promise.all(
    ['Mira', 'Ana'].map(async (nickname) => {
      const page = await (await startProgram(t, { env })).page('main');
      await ipc(page, 'connection:connect', { address: server.address, nickname });
      await shows(page, '.voice-dock', `${nickname} · Lobby`);
      return page;
    }),
  );
  await press(mira, 'Show your screen or camera');
  await press(mira, 'Camera');
  await mira.locator('.pick-camera .select button').click();
  await mira.locator('[role=option]:nth-child(3)').click();
  const preview = () => mira.$eval('.pick-camera video', ({ srcObject }) => srcObject.getVideoTracks()[0].label);
  await until('the other camera', async () => (await preview()) === 'fake_device_2');
  assert.equal(await ana.$('.stage'), null); // nobody else sees it yet

  await press(mira, 'Show this');
  await shows(mira, '.sharing', 'You show “fake_device_2”');
  await shows(ana, '.stage', 'Mira: camera');
  await press(ana, 'Watch');
  await until('its picture', () => ana.evaluate(() => document.querySelector('.stage-large video')?.videoWidth > 0));
});
