// The user chooses a camera and sees a preview. Only then do others see the picture. The browser simulates the
// cameras.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const env = { ...english.env, QTWEBENGINE_CHROMIUM_FLAGS: '--use-fake-device-for-media-stream=device-count=3' };

// Simulates Wayland, where a program gets only the keys that are pressed in its own windows.
const onlyInFront = { QT_QPA_PLATFORM: 'xcb', WAYLAND_DISPLAY: 'none' };

test('one of several cameras is shown', async (t) => {
  const server = await startServer(t, '--video');
  const [[mira], [ana, watcher]] = await Promise.all(
    ['Mira', 'Ana'].map(async (nickname) => {
      const program = await startProgram(t, { env: nickname === 'Ana' ? { ...env, ...onlyInFront } : env });
      const page = await program.page('main');
      await ipc(page, 'connection:connect', { address: server.address, nickname });
      await shows(page, '.voice-dock', `${nickname} · Lobby`);
      return [page, program];
    }),
  );
  await press(mira, 'Show your screen or camera');
  await press(mira, 'Camera');
  await press(mira, 'Back');
  await mira.waitForSelector('.pick-source li');
  await press(mira, 'Camera');
  await mira.locator('.pick-camera .select button').click();
  await mira.locator('[role=option]:nth-child(3)').click();
  const preview = () => mira.$eval('.pick-camera video', ({ srcObject }) => srcObject.getVideoTracks()[0].label);
  await until('the other camera', async () => (await preview()) === 'fake_device_2');
  assert.equal(await ana.$('.stage'), null); // nobody else sees the preview

  await press(mira, 'Show this');
  await shows(mira, '.sharing', 'You show “fake_device_2”');
  await shows(ana, '.stage', 'Mira: camera');
  await press(ana, 'Watch');
  await until('its picture', () => ana.evaluate(() => document.querySelector('.stage-large video')?.videoWidth > 0));

  const addresses = await mira.evaluate(async () => {
    const connection = new RTCPeerConnection();
    connection.createDataChannel('');
    const found = [];
    const done = new Promise((resolve) => {
      connection.onicecandidate = ({ candidate }) => (candidate ? found.push(candidate.address) : resolve());
    });
    await connection.setLocalDescription();
    await done;
    connection.close();
    return found.filter((address) => address && !address.endsWith('.local'));
  });
  assert.deepEqual(addresses, [], 'no server learns the addresses of this computer');

  const keys = (...names) => execFileSync('xdotool', ['key', '--delay', '100', ...names]);
  const activate = async (title) =>
    execFileSync('xdotool', ['windowactivate', '--sync', (await watcher.window(title)).id]);
  await activate('Talvori KQ'); // gets the focus again when the picture's window closes, and not Mira's window
  await press(ana, 'In a window of its own');
  await watcher.window('What Mira shows');
  const own = await watcher.pageAt(await ana.evaluate(() => new URL('/popout.html', location.href).href));
  await until('its picture there', () => own.evaluate(() => document.querySelector('video')?.currentTime > 1));
  for (const fills of [true, false]) {
    await own.mouse.click(200, 200, { clickCount: 2 });
    await until(`full screen: ${fills}`, () => own.evaluate((is) => !document.fullscreenElement !== is, fills));
  }
  await activate('What Mira shows');
  await ipc(ana, 'voice:set-muted', false);
  await ipc(ana, 'app:patch-view-preferences', { hotkeys: [{ action: 'microphone-mute', binding: 'f7' }] });
  keys('ctrl+w', 'Alt_L', 'ctrl+t', 'F7');
  await until('what the key does that she has chosen', async () => (await ipc(ana, 'voice:get-state')).muted);
  assert.equal((await ipc(ana, 'connection:list')).connections.length, 1);
  assert.equal(await ana.$('.menu-popover, .dialog'), null, 'what belongs to the main window stays there');
  await watcher.closeWindow('What Mira shows');
  await until('the main window', () => ana.evaluate(() => document.hasFocus()));
  keys('o', 'k', 'Return'); // she has never left the program, so this is sent at once
  await shows(ana, '.message.own', 'ok');
  await ana.waitForSelector('.stage-large video');

  await press(ana, 'In a window of its own');
  await watcher.window('What Mira shows');
  (await ana.createCDPSession()).send('Page.crash').catch(() => {});
  await until('its end', () => watcher.windows().length === 1);
});

test('the viewers of a shared screen do not see the preview of the camera', async (t) => {
  const server = await startServer(t, '--video');
  const page = await (await startProgram(t, { env })).page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await shows(page, '.voice-dock', 'Mira · Lobby');
  await press(page, 'Show your screen or camera');
  await page.locator('.pick-source li button').click();
  await shows(page, '.sharing', 'Viewers: 0');
  await page.evaluate(() => {
    // Notes whether the shared picture was last told to stand still ("hold") or to go on.
    const { postMessage } = Worker.prototype;
    Worker.prototype.postMessage = function (message, ...rest) {
      if (typeof message === 'string') window.toldCapture = message;
      return postMessage.call(this, message, ...rest);
    };
    // Lets the test decide when a camera has opened.
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wish) => {
      await new Promise((done) => (window.openCamera = done));
      return (window.camera = await open(wish));
    };
  });
  const toldCapture = () => page.evaluate(() => window.toldCapture);
  const openCamera = () => page.evaluate(() => window.openCamera());
  const workElsewhere = async () => {
    const other = spawn('xmessage', ['Hello']);
    t.after(() => other.kill());
    await until('the other window', () => page.evaluate(() => !document.hasFocus()));
    return () => other.kill();
  };
  const isOff = () => page.evaluate(() => window.camera?.getTracks().every(({ readyState }) => readyState === 'ended'));

  await press(page, 'Show your screen or camera');
  await press(page, 'Camera');
  const comeBack = await workElsewhere();
  await openCamera();
  await until('a camera that is off', isOff);
  comeBack();
  await page.bringToFront();
  await until('the shared picture to go on', async () => (await toldCapture()) === 'go on');
  await press(page, 'Camera');
  await openCamera();
  await page.waitForSelector('.pick-camera video');
  assert.equal(await toldCapture(), 'hold');
  await workElsewhere();
  await until('a camera that is off', isOff);
  assert.equal(await page.$('.pick-camera video'), null);
});
