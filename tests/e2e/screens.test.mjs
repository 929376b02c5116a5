// One user shares a screen and another one watches it, in two real programs.
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { hear, ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, stopClock } from './reading.mjs';
import { startServer } from './server.mjs';

// The size of the largest video on the page, and how many pictures it has shown.
const watching = (page) =>
  page.evaluate(() => {
    const video = document.querySelector('.stage-large video');
    return video && { width: video.videoWidth, frames: video.getVideoPlaybackQuality().totalVideoFrames };
  });
const framesOn = async (page) => (await watching(page))?.frames ?? 0;
async function moves(page) {
  const before = await framesOn(page);
  // Waits until the video has shown four more pictures. A busy machine sends only a few, so the test does not wait
  // for more.
  await until('pictures', async () => (await framesOn(page)) > before + 3);
}

test('a screen is shown, watched and stopped', async (t) => {
  const server = await startServer(t, '--video');
  const [mira, ana] = await Promise.all(
    ['Mira', 'Ana'].map(async (nickname) => {
      const page = await (await startProgram(t, english)).page('main');
      await ipc(page, 'connection:connect', { address: server.address, nickname });
      await shows(page, '.voice-dock', `${nickname} · Lobby`);
      // Adds a clock to the windows of both users. Either window may cover the other one on the shared screen. So one
      // of the clocks is always visible, and the shared picture always changes.
      await page.evaluate(() => {
        const clock = document.body.appendChild(document.createElement('p'));
        clock.id = 'clock';
        clock.style.cssText = 'position: fixed; inset: auto 0 0 auto';
        setInterval(() => (clock.textContent = Math.round(performance.now())), 100);
      });
      return page;
    }),
  );

  await t.test('cancelling while a share starts shows nothing', async () => {
    await press(mira, 'Show your screen or camera');
    await mira.waitForSelector('.pick-source li button:enabled');
    await mira.evaluate(() => {
      document.querySelector('.pick-source li button').click();
      setTimeout(() => document.querySelector('.dialog-buttons button').click());
    });
    await sleep(2000);
    for (const page of [ana, mira])
      assert.equal(await page.evaluate(() => document.querySelector('.sharing, .stage')), null);
  });

  await t.test('a user who is moved while choosing a screen shows it to nobody by mistake', async () => {
    const clientId = await mira.$eval('.tree-row.self', ({ id }) => Number(id.match(/u-(\d+)/)[1]));
    await ipc(mira, 'connection:join-channel', { channelId: 'ch-2' });
    await shows(mira, '.voice-dock', 'Mira · Games');
    await press(mira, 'Show your screen or camera');
    await mira.waitForSelector('.pick-source li button:enabled');
    await ipc(mira, 'connection:move-client', { clientId, channelId: 'ch-1' });
    await shows(mira, '.voice-dock', 'Mira · Lobby');
    await mira.locator('.pick-source li button').click({ count: 2 });
    await shows(mira, '.pick-source .failure', 'You are now in Lobby.');
    assert.equal(await mira.$('.sharing'), null);
    await press(mira, 'Cancel');
  });

  await t.test('two clicks start a share, and no chat tab moves away from under the pointer', async () => {
    const shown = await hear(ana, 'media:on-broadcasts');
    const { x, y } = await ana.$eval('.chat-tab.active', (tab) => tab.getBoundingClientRect().toJSON());
    const startClock = await stopClock(ana);
    await ana.mouse.move(x + 20, y + 10);
    await press(mira, 'Show your screen or camera');
    await mira.locator('.pick-source li button').click();
    await shows(mira, '.sharing', 'Viewers: 0');
    // Mira shares her screen without sound. So she must not see the button "Go on without the sound".
    assert.equal(await mira.$('.sharing [aria-label="Go on without the sound"]'), null);
    await until('the news of it', async () => (await shown()).length > 0);
    await sleep(200);
    assert.equal(await ana.$eval('.chat-tab.active', (tab) => tab.getBoundingClientRect().y), y);
    await startClock();
  });

  await t.test('viewers get moving pictures in full size', async () => {
    await shows(ana, '.stage', 'Mira: screen');
    // Ana double-clicks the button that starts the video. After the first click the video appears below the mouse
    // pointer, so the second click hits the video. It must not start full screen.
    await ana.locator('.stage .kq-btn').click({ count: 2 });
    await moves(ana);
    assert.equal(await ana.evaluate(() => document.fullscreenElement), null);
    await until('the full size', async () => (await watching(ana)).width >= 1400);
    const bottomOf = (selector) => ana.$eval(selector, (element) => element.getBoundingClientRect().bottom);
    assert.ok((await bottomOf('.stage-large video')) <= (await bottomOf('.stage-large')), 'the picture is cut off');
    await shows(mira, '.sharing', 'Viewers: 1');
  });

  await t.test('in a narrow window, the first click of a double click does not make the tree smaller', async () => {
    const resize = async (width, height) => {
      await ipc(ana, 'app:resize-current-window', { width, height });
      await until('the size', () => ana.evaluate((wanted) => innerWidth === wanted, width));
    };
    const height = () => ana.$eval('[role=tree]', ({ clientHeight }) => clientHeight);
    await resize(720, 540);
    await ana.waitForSelector('.info-panel-shell'); // now below the tree
    const before = await height();
    await ana.click(row('Games'));
    await shows(ana, '.info-panel-shell', 'Games');
    assert.equal(await height(), before);
    await resize(1280, 720);
  });

  await t.test('in full screen the focus stays there, and afterwards it is back at its place', async () => {
    const inUse = () =>
      ana.evaluate(() => {
        const { activeElement } = document;
        return activeElement.closest('.stage-large') ? activeElement.ariaLabel : activeElement.tagName;
      });
    // The browser tells the page a moment later. The page then disables everything behind the picture.
    const fills = (wanted) =>
      until(`full screen: ${wanted}`, () => ana.evaluate((is) => !document.querySelector('[inert]') !== is, wanted));
    await ana.focus('.stage-large [aria-label="Full screen"]');
    await ana.keyboard.press('Enter');
    await fills(true);
    await ana.keyboard.down('Control');
    await ana.keyboard.press('w'); // does not leave the server
    await ana.keyboard.up('Control');
    const reached = new Set();
    for (let i = 0; i < 8; ++i) {
      await ana.keyboard.press('Tab');
      reached.add(await inUse());
    }
    // The test ignores two places that the Tab key may also reach: the page itself ("BODY") after the last element,
    // and the volume control, which exists only if the video has sound.
    for (const perhaps of ['BODY', 'Volume for me']) reached.delete(perhaps);
    assert.deepEqual([...reached].sort(), ['Full screen', 'In a window of its own', 'Stop watching']);
    await ana.evaluate(() => document.exitFullscreen());
    await fills(false);
    assert.equal(await inUse(), 'Full screen');
  });

  await t.test('a viewer can stop and start again with the keyboard alone', async () => {
    await ana.bringToFront();
    await ana.focus('.stage-large [aria-label="Stop watching"]');
    await ana.keyboard.press('Enter');
    await shows(mira, '.sharing', 'Viewers: 0');
    await ana.waitForSelector('.stage .kq-btn:focus');
    await ana.keyboard.press('Enter');
    await ana.waitForSelector('.stage-large [aria-label="Stop watching"]:focus');
    await moves(ana);
  });

  await t.test('the focus stays there while another share starts and ends', async (step) => {
    const bob = await (await startProgram(step, english)).page('main');
    await ipc(bob, 'connection:connect', { address: server.address, nickname: 'Bob' });
    await shows(bob, '.voice-dock', 'Bob · Lobby');
    await press(bob, 'Show your screen or camera');
    await bob.locator('.pick-source li button').click();
    await shows(ana, '.stage', 'Bob: screen');
    await ana.bringToFront();
    await ana.waitForSelector('.stage li [aria-label="Stop watching"]:focus');
    await bob.locator('.sharing button').click();
    await ana.waitForSelector('.stage-large [aria-label="Stop watching"]:focus');
  });

  await t.test('the newest message stays in sight when a shared screen makes the pictures smaller', async () => {
    const { cid, path, name } = await mira.evaluate(async () => {
      const canvas = new OffscreenCanvas(200, 220);
      canvas.getContext('2d').fillRect(0, 0, 200, 220);
      const data = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
      return window.kq.ipc('chat:upload-image', { channelId: 'ch-1', password: '', data });
    });
    const say = (text) => ipc(mira, 'chat:send-message', { channelId: 'ch-1', text });
    await say(`[img]${cid}${path}/${name}[/img]`.repeat(3));
    await ana.waitForSelector('.chat-picture img'); // pictures are loaded only while they are in sight
    await say('one of many lines\n'.repeat(30));
    await press(ana, 'Stop watching');
    await ana.setViewport({ width: 720, height: 540 });
    for (const tab of ['Server', 'Lobby']) await ana.locator(`.chat-tab::-p-text(${tab})`).click();
    const heights = () => ana.$$eval('.chat-picture img', (all) => all.map(({ height }) => height).join());
    await until('the pictures', async () => (await heights()) === '220,220,220');
    await ana.locator('.stage .kq-btn').click();
    await until('smaller pictures', async () => !(await heights()).includes('220'));
    await moves(ana);
    assert.equal(await ana.$('.to-end'), null);
    await ana.setViewport(null);
  });

  await t.test('a share shows the current name of its owner', async () => {
    for (const nickname of ['Mia', 'Mira']) {
      await ipc(mira, 'connection:set-own-nickname', { nickname });
      await ana.waitForSelector(`.stage-large video[aria-label="What ${nickname} shows"]`);
    }
  });

  await t.test('a media connection that has failed is replaced', async () => {
    const picture = () => ana.evaluate(() => document.querySelector('.stage-large video')?.srcObject?.id);
    for (const page of [ana, mira]) {
      const before = await picture();
      // simulates a failure: the server forgets the page's media connection, and the page gets no message about it
      await ipc(page, 'media:rtc-session-reset');
      await until('a new picture', async () => ![undefined, before].includes(await picture()));
      await moves(ana);
      await shows(mira, '.sharing', 'Viewers: 1');
    }
  });

  await t.test('a viewer who also starts a share goes on watching', async () => {
    await press(ana, 'Show your screen or camera');
    await ana.locator('.pick-source li button').click();
    await shows(mira, '.stage', 'Ana: screen');
    // When Ana starts to share her screen, her program gets a new list of all broadcasts. The video that she is
    // watching must go on.
    await sleep(500);
    await moves(ana);
    await shows(mira, '.sharing', 'Viewers: 1');
    await press(mira, 'Watch');
    await shows(ana, '.sharing', 'Viewers: 1');
    await ana.locator('.sharing button').click();
    await until('the end', () => mira.evaluate(() => !document.querySelector('.stage')));
  });

  await t.test('a share goes on while the dialog for the next one is behind another window', async () => {
    const comesToFront = async (page) => {
      await page.bringToFront();
      await until('the focus', () => page.evaluate(() => document.hasFocus()));
    };
    const isPinkShown = () =>
      ana.evaluate(() => {
        const canvas = new OffscreenCanvas(144, 90).getContext('2d');
        canvas.drawImage(document.querySelector('.stage-large video'), 0, 0, 144, 90);
        const { data } = canvas.getImageData(0, 0, 144, 90);
        return data.some((red, i) => i % 4 === 0 && red > 200 && data[i + 1] < 60 && data[i + 2] > 200);
      });
    await comesToFront(mira);
    await press(mira, 'Show your screen or camera');
    await mira.waitForSelector('.pick-source li');
    await comesToFront(ana);
    await ana.$eval('#clock', (clock) => (clock.style.cssText += '; background: #f0f; padding: 50px'));
    await until('the new picture', isPinkShown, 20_000);
    await comesToFront(mira);
    await mira.waitForSelector('.pick-source li');
    await press(mira, 'Cancel');
  });

  await t.test('full screen stays when a window is shown instead', async () => {
    const window = spawn('xmessage', ['-title', 'Letters', '-geometry', '640x360', 'Hello']);
    t.after(() => window.kill());
    await until('the window', () => spawnSync('wmctrl', ['-l'], { encoding: 'utf8' }).stdout.includes('Letters'));
    await ana.bringToFront();
    await ana.focus('.stage-large [aria-label="Full screen"]');
    await ana.keyboard.press('Enter');
    const fills = () => ana.evaluate(() => !!document.fullscreenElement);
    await until('full screen', fills);
    await press(mira, 'Show your screen or camera');
    await mira.locator('.pick-source li button[title="Letters"]').click();
    await until('its picture', async () => (await watching(ana))?.width < 700);
    assert.ok(await fills());
    await ana.evaluate(() => document.exitFullscreen());
  });

  await t.test('one click ends a share, for its owner and for viewers', async () => {
    await mira.click('.sharing button');
    await until('the end', () => ana.evaluate(() => !document.querySelector('.stage')));
    assert.equal(await mira.evaluate(() => document.querySelector('.sharing')), null);
  });
});
