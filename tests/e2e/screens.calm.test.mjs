// How sharp a shared window with text is for viewers, and how much processor time it costs.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { family, wakes } from './processes.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const framesOn = (page) =>
  page.evaluate(() => document.querySelector('.stage-large video')?.getVideoPlaybackQuality().totalVideoFrames ?? 0);

// Opens a window full of black letters on white, with more text than fits into it.
async function openLetters(t, page) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const text = join(folder, 'text');
  writeFileSync(text, Array.from({ length: 400 }, (_, i) => `${i}: ${'A quick brown fox. '.repeat(9)}\n`).join(''));
  const window = spawn('xmessage', ['-title', 'Letters', '-geometry', '1400x880', '-file', text]);
  t.after(() => {
    window.kill();
    rmSync(folder, { recursive: true });
  });
  await until('the window', async () =>
    (await ipc(page, 'media:list-sources', { thumbnails: false })).some(({ label }) => label === 'Letters'),
  );
}

// How sharp the letters in the middle of the video are, as a signal-to-noise ratio in decibels. Pixels that are
// neither black nor white count as noise.
const sharpness = (page) =>
  page.evaluate(async () => {
    const frame = new VideoFrame(document.querySelector('.stage-large video'));
    const bytes = new Uint8Array(frame.allocationSize());
    const [{ offset, stride }] = await frame.copyTo(bytes);
    const { codedWidth: width, codedHeight: height } = frame;
    frame.close();
    const middle = bytes.subarray(offset + (height >> 2) * stride, offset + 3 * (height >> 2) * stride);
    let [error, dark, count] = [0, 0, 0];
    middle.forEach((brightness, i) => {
      if (i % stride < width / 4 || i % stride > width / 2) return;
      const isDark = brightness < 126;
      error += (brightness - (isDark ? 16 : 235)) ** 2;
      dark += Number(isDark);
      count++;
    });
    return dark > 0.02 * count ? 10 * Math.log10(255 ** 2 / (error / count)) : 0;
  });

test('a window full of text is shown', async (t) => {
  const server = await startServer(t, '--video');
  const programs = [await startProgram(t, english), await startProgram(t, english)];
  const [mira, ana] = await Promise.all(programs.map((program) => program.page('main')));
  for (const [page, nickname] of [[mira, 'Mira'], [ana, 'Ana']]) {
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await shows(page, '.voice-dock', `${nickname} · Lobby`);
  }
  const wakesOfMira = () => family(programs[0].child.pid).map(wakes).reduce((a, b) => a + b);
  await openLetters(t, mira);

  await t.test('text moves while it is scrolled, and is sharp when it stands', async (t) => {
    await press(mira, 'Show your screen or camera');
    await mira.locator('.pick-source li button[title="Letters"]').click();
    await shows(ana, '.stage', 'Mira: screen');
    await press(ana, 'Watch');
    await until('a picture', async () => (await framesOn(ana)) > 0);

    const letters = execFileSync('xdotool', ['search', '--name', '^Letters$'], { encoding: 'utf8' }).trim();
    execFileSync('xdotool', ['windowfocus', '--sync', letters]);
    const scrolling = spawn('xdotool', ['key', '--delay', '40', ...Array(360).fill('ctrl+z')]);
    t.after(() => scrolling.kill());
    await sleep(1000);
    const before = await framesOn(ana);
    await sleep(3000);
    const rate = ((await framesOn(ana)) - before) / 3;
    scrolling.kill();
    execFileSync('xdotool', ['keyup', 'ctrl+z']); // without this, the key would repeat for ever
    assert.ok(rate >= 4, `${rate} pictures a second`); // the keys scroll the text about 12 times a second
    await until('sharp letters', async () => (await sharpness(ana)) > 33, 5000);
  });

  await t.test('once it stands, the program rests', async (t) => {
    await sleep(6000);
    // Counts how often the program's threads wake up, in rounds of four seconds, until the number is low. On a busy
    // machine the program needs longer to send the last pictures in full sharpness, so this takes several rounds.
    const rates = [];
    while (rates.length < 5 && !(rates.at(-1) < 1000)) {
      const before = wakesOfMira();
      await sleep(4000);
      rates.push((wakesOfMira() - before) / 4);
    }
    t.diagnostic(`threads wake ${rates.join(', ')} times a second`);
    assert.ok(rates.at(-1) < 1000);
  });
});
