// A user shares a window with the sound of other programs, and talks to a viewer at another computer meanwhile.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { findSaying, listen, play, plugInLoudspeaker, sayings, signalSound, speech, startOtherSound, startSoundAgain } from './sound.mjs';

const words = 'hello garden tomorrow yes winter coffee listen apple'.split(' ');

test('the sound of what is shown', async (t) => {
  const server = await startServer(t, '--video');
  const elsewhere = await startOtherSound(t);
  plugInLoudspeaker(t, 'radio');
  const [letters] = ['Letters', 'Notes'].map((title) => {
    const window = spawn('xmessage', ['-title', title, '-geometry', '640x360', 'Hello']);
    t.after(() => window.kill());
    return window;
  });
  const join = async (nickname, env) => {
    const page = await (await startProgram(t, { env: { ...english.env, ...env } })).page('main');
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await shows(page, '.voice-dock', `${nickname} · Lobby`);
    return page;
  };
  const [mira, ana] = await Promise.all([join('Mira'), join('Ana', { PULSE_SERVER: elsewhere })]);
  await press(mira, 'Show your screen or camera');
  await mira.locator('::-p-aria([name="With the sound of other programs"])').click();
  // Mira shares a small window, since the pictures of a large window could delay the sound.
  await mira.locator('.pick-source li button[title="Letters"]').click();
  await shows(ana, '.stage', 'Mira: screen');
  await shows(mira, '.sharing', 'With the sound of other programs');
  await press(ana, 'Watch');
  await until('the picture', () => ana.evaluate(() => document.querySelector('.stage-large video')?.videoWidth > 0));
  await sleep(2000);

  // Plays words into the device `said`. The loudspeaker of the computer `heard` must play them, and that of the
  // computer `silent` must not. Returns the words' delay, and the words that `silent` has played by mistake.
  const say = async ({ said: [sink, server], heard, silent }) => {
    const ends = await Promise.all([listen(sink, 'mono', server), ...[heard, silent].map((at) => listen('speaker', 'mono', at))]);
    await play(sink, speech(words), server);
    await sleep(700);
    const [original, copy, echo] = await Promise.all(ends.map((end) => end()));
    const found = sayings(original).map((saying) => findSaying(original, copy, saying));
    assert.equal(found.length, words.length);
    // `likeness` tells how similar a recorded word is to the original; for a lost word it is below 0.5
    assert.ok(found.every(({ likeness }) => likeness > 0.6), JSON.stringify(found));
    const delay = found.map((each) => each.delay).sort((a, b) => a - b)[words.length / 2];
    t.diagnostic(`heard after ${delay} ms`);
    return { delay, echo: sayings(echo) };
  };

  await t.test('comes along with the picture', async () => {
    const { delay } = await say({ said: ['radio'], heard: elsewhere });
    assert.ok(delay < 300, `after ${delay} ms`);
  });

  await t.test('goes on with another window, and the viewers keep their place', async () => {
    const stage = await ana.$('.stage-large');
    await press(mira, 'Show your screen or camera');
    await mira.locator('.pick-source li button[title="Notes"]').click();
    await shows(mira, '.sharing', 'Notes');
    letters.kill();
    await sleep(2000);
    const { delay } = await say({ said: ['radio'], heard: elsewhere });
    assert.ok(delay < 300, `after ${delay} ms`);
    assert.ok(await stage.evaluate(({ isConnected }) => isConnected));
  });

  await t.test('is as loud as its own window says', async () => {
    const popOut = async () => {
      await press(ana, 'In a window of its own');
      return until('the window', async () =>
        (await ana.browser().pages()).find((page) => page.url().startsWith('kq://app/popout.html')),
      );
    };
    const own = await popOut();
    const volume = await own.waitForSelector('input[type=range]');
    assert.equal(await ana.$('.stage-large'), null, 'its place belongs to the chat meanwhile');
    await volume.press('ArrowLeft');
    await ana.click('.stage-small');
    await until('the same volume', () => ana.evaluate(() => document.querySelector('.stage-large input')?.value === '95'));
    await until('its end', () => own.isClosed());
    const again = await popOut();
    await again.waitForSelector('input[type=range]');
    await again.keyboard.press('Escape').catch(() => {}); // the window may close before the key is released
    await until('its end', () => again.isClosed());
  });

  await t.test('has no voice of the call in it, and the call loses no word', async () => {
    const { echo } = await say({ said: ['micwire', elsewhere], silent: elsewhere });
    assert.deepEqual(echo, [], 'she hears herself');
  });

  await t.test('leaves the page its time while the sound server hangs', async () => {
    signalSound(elsewhere, 'SIGSTOP');
    await sleep(4000);
    const answer = await Promise.race([ana.evaluate(() => 'here'), sleep(3000)]);
    signalSound(elsewhere, 'SIGCONT');
    assert.equal(answer, 'here');
  });

  await t.test('is there again once the sound server has been started anew', async () => {
    await startSoundAgain(elsewhere);
    await until('the sound', async () => {
      const end = await listen('speaker', 'mono', elsewhere);
      await play('radio', speech(['hello garden tomorrow']));
      return sayings(await end()).length > 0;
    });
  });

  await t.test('ends with a click, and the picture goes on', async () => {
    await press(mira, 'Go on without the sound');
    await sleep(1000);
    const end = await listen('speaker', 'mono', elsewhere);
    await play('radio', speech(['hello garden tomorrow']));
    assert.deepEqual(sayings(await end()), []);
    await shows(mira, '.sharing', 'Viewers: 1 · Ana');
    assert.ok(await ana.$('.stage-large video'));
  });
});
