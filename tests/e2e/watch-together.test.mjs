// Three people watch the same video together. Each uses the player of an outside video service, which this test
// replaces by a simple page.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { systemOpener } from './opener.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

// A simulated player without a video. It reports its state and obeys commands like the real one. Its functions in
// `touch` simulate the user's clicks.
const player = `<!doctype html><script>
  const now = { isPlaying: true, time: 0, at: performance.now(), rate: 1 };
  const time = () => now.isPlaying ? now.time + now.rate * (performance.now() - now.at) / 1000 : now.time;
  const set = (part) => Object.assign(now, { time: time(), at: performance.now() }, part);
  const touch = { playVideo: () => set({ isPlaying: true }), pauseVideo: () => set({ isPlaying: false }),
    seekTo: (to) => set({ time: to }), setPlaybackRate: (rate) => set({ rate }),
    mute: () => (now.isMuted = true), unMute: () => (now.isMuted = false),
    setVolume: (volume) => (now.volume = volume) };
  let isHeard = false;
  onmessage = ({ data, source }) => {
    const { event, func, args } = JSON.parse(data);
    if (event === 'command') return touch[func](...args);
    if (isHeard) return;
    isHeard = true;
    setInterval(() => parent.postMessage(JSON.stringify({ event: 'infoDelivery',
      info: { currentTime: time(), playerState: now.isPlaying ? 1 : 2 } }), '*'), 250);
  };
</script>`;

const [first, second] = ['abcdefghi-_', 'ABCDEFGHI-_'];
const found = {
  contents: [
    {
      videoRenderer: {
        videoId: first,
        title: { simpleText: 'A long walk' },
        lengthText: { simpleText: '9:59' },
      },
    },
  ],
};

async function findVideo(page, text) {
  await press(page, 'Show your screen or camera');
  await press(page, 'Watch a video together');
  await page.locator('.pick-video input').fill(text);
  await page.keyboard.press('Enter');
}

test('people watch a video together', async (t) => {
  const server = await startServer(t);
  const callers = [];
  const show = ({ headers }, response) => {
    callers.push(headers.referer);
    response.setHeader('Content-Type', 'text/html').end(player);
  };
  const { address: videos, asked } = await startServices(t, {
    '/youtubei/v1/search': found,
    [`/embed/${first}`]: show,
    [`/embed/${second}`]: show,
  });
  const people = await Promise.all(
    ['Ana', 'Mira', 'Tom'].map(async (nickname) => {
      const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
      mkdirSync(join(home, 'kq'));
      writeFileSync(
        join(home, 'kq/settings.json'),
        JSON.stringify({ services: { videos }, view: { eventSounds: false } }),
      );
      const page = await (await startProgram(t, { ...english, home })).page('main');
      await ipc(page, 'connection:connect', {
        address: server.address,
        nickname,
      });
      await shows(page, '.voice-dock', `${nickname} · Lobby`);
      return page;
    }),
  );
  const [ana, mira, tom] = people;
  const inPlayer = async (page, work) => {
    const frame = await until('the player', async () => {
      const there = page.frames().find((each) => each.url().startsWith(`${videos}/embed/`));
      return there && (await there.evaluate('typeof touch')) === 'object' && there;
    });
    return frame.evaluate(work);
  };
  // The state of each player, its position in the video, and the time at which the test has read them.
  const times = () =>
    Promise.all(
      people.map((page) => inPlayer(page, '({ isPlaying: now.isPlaying, now: time(), at: Date.now() })')),
    );
  const distances = async () => {
    const [leader, ...others] = (await times()).map(({ at, now, isPlaying }) =>
      isPlaying ? now - at / 1000 : now,
    );
    return others.map((each) => Math.abs(each - leader));
  };
  const areTogether = () =>
    until('all at the same place', async () => (await distances()).every((each) => each < 0.2));

  await t.test('one user finds a video, and the others join', async () => {
    await findVideo(ana, 'walk');
    await ana.locator('.pick-video li button').click();
    await inPlayer(ana, 'touch.seekTo(60)');
    for (const page of [mira, tom]) await shows(page, '.stage', 'Ana is watching a video with the channel');
    // the player is loaded only for users who have joined
    assert.equal(asked.filter((each) => each.includes('/embed/')).length, 1);
    await press(mira, 'Join');
    await (await tom.$('.stage .kq-btn')).focus();
    await tom.keyboard.press('Enter');
    await tom.waitForSelector('.stage.open button:focus');
    await areTogether();
    assert.match(callers.at(-1), /^http:\/\/127\.0\.0\.1:\d+\/$/);
  });

  await t.test('the leader pauses for all, a guest for nobody', async () => {
    await shows(mira, '.together-line', 'Only Ana controls it');
    await inPlayer(mira, 'touch.pauseVideo()');
    await until('her video to go on', async () => {
      const [leader, guest, other] = await times();
      assert.ok(leader.isPlaying && other.isPlaying);
      return guest.isPlaying;
    });
    await inPlayer(ana, 'touch.pauseVideo()');
    await until('the pause', async () => (await times()).every(({ isPlaying }) => !isPlaying));
    await areTogether();
    await inPlayer(ana, 'touch.playVideo()');
    await until('the video', async () => (await times()).every(({ isPlaying }) => isPlaying));
  });

  await t.test('guests can control the video when they are allowed to', async () => {
    await ana.locator('.stage input[type=checkbox]').click();
    await mira.waitForSelector('::-p-aria([name="Another video"][role="button"])');
    // The program has just started the video with the command "play". For a moment it ignores all jumps in the video,
    // because the command may have caused them. The user's jump must count, so the test waits first.
    await sleep(3000);
    await inPlayer(mira, 'touch.seekTo(300)');
    await until('the new place', async () => (await times()).every(({ now }) => now > 290));
    await areTogether();
    await press(mira, 'Another video');
    await mira.locator('.pick-video input').fill(`https://videos.example.org/watch?v=${second}`);
    await mira.keyboard.press('Enter');
    await until('the other video alone', () =>
      people.every((page) => {
        const addresses = String(page.frames().map((each) => each.url()));
        return addresses.includes(second) && !addresses.includes(first);
      }),
    );
  });

  await t.test('the player cannot lead the window elsewhere', () =>
    assert.rejects(inPlayer(mira, "top.location = 'kq://app/index.html'"), /permission to navigate/),
  );

  await t.test('the player follows the master volume, and is silent with the sound off', async () => {
    await ipc(tom, 'voice:set-master-volume', 20);
    await until('the volume', () => inPlayer(tom, 'now.volume === 20'));
    await ipc(tom, 'voice:set-deafened', true);
    await until('silence', () => inPlayer(tom, 'now.isMuted'));
  });

  const ends = async () => {
    for (const page of people)
      await until('the end', () => page.evaluate(() => !document.querySelector('.stage')));
    await shows(tom, '.notices', 'Ana has stopped watching the video');
  };

  await t.test('the video goes on after reloaded pages and a lost connection', async () => {
    await Promise.all([ana.reload(), mira.reload()]);
    await areTogether();
    await server.stop();
    await shows(ana, '.notices', 'server is shutting down');
    await server.startAgain();
    for (const page of people)
      await until('the line', async () => (await ipc(page, 'connection:get-state')) === 'connected');
    await inPlayer(ana, 'touch.seekTo(600)');
    await until('the new place', async () => (await times()).every(({ now }) => now > 590));
    await areTogether();
  });

  await t.test('it ends for all with a click', async () => {
    await press(ana, 'End it for everybody');
    await ends();
  });
});

// A simulated video player with controls. A click on the video or the space bar pauses and continues it. The button
// "Menu" stands for the player's menu, and does not pause the video. The button "Fill" switches to full screen after
// a second, as a double click does.
const withKeys = `${player}<style>button { position: fixed; top: 0; width: 60px; height: 60px }</style>
<button id="menu">Menu</button><button id="fill" style="right: 0">Fill</button><script>
  window.typed = '';
  const toggle = () => (now.isPlaying ? touch.pauseVideo() : touch.playVideo());
  onclick = ({ target }) => {
    if (target.id === 'fill') setTimeout(() => document.documentElement.requestFullscreen(), 1000);
    if (target.id !== 'menu') toggle();
  };
  onkeydown = ({ key }) => {
    typed += key;
    if (key === ' ') toggle();
  };
</script>`;

test('after a click on the film, typing writes a message and does not pause the film', async (t) => {
  const server = await startServer(t);
  const { address: videos } = await startServices(t, {
    [`/embed/${first}`]: (_, response) => response.setHeader('Content-Type', 'text/html').end(withKeys),
  });
  const program = await startProgram(t, { ...english, services: { videos } });
  const page = await program.page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Ana' });
  await shows(page, '.voice-dock', 'Ana · Lobby');
  await findVideo(page, `${videos}/watch?v=${first}`);
  const film = await until('the player', async () => {
    const there = page.frames().find((each) => each.url().startsWith(`${videos}/embed/`));
    return there && (await there.evaluate('typeof typed')) === 'string' && there;
  });
  const isSaid = (isPlaying) =>
    until(`playing: ${isPlaying}`, async () => (await film.evaluate('now.isPlaying')) === isPlaying);
  const { id } = await program.window('Talvori KQ');
  const xdotool = (...parts) => execFileSync('xdotool', parts.map(String));
  const click = async (place) => {
    const { left, top, width, height } = await page.$eval('.together-player', (frame) => frame.getBoundingClientRect().toJSON());
    const x = { menu: left + 30, film: left + width / 2, fill: left + width - 30 }[place];
    const y = place === 'film' ? top + height / 2 : top + 30;
    xdotool('mousemove', '--window', id, Math.round(x), Math.round(y), 'click', 1);
  };
  const focused = (wanted) =>
    until(`the keys in ${wanted}`, () => page.evaluate((name) => document.activeElement.localName === name, wanted));
  await isSaid(true);

  await click('film');
  await isSaid(false);
  await focused('textarea');
  xdotool('type', '--delay', 60, 'it goes on and on');
  await until('the sentence', () =>
    page.$eval('.chat-input-row textarea', ({ value }) => value === 'it goes on and on'),
  );
  assert.equal(await film.evaluate('typed'), '');
  assert.equal(await film.evaluate('now.isPlaying'), false);

  await click('menu');
  await focused('iframe');
  xdotool('key', 'Down');
  await until('the key in the menu', async () => (await film.evaluate('typed')) === 'ArrowDown');

  await click('fill');
  await isSaid(true);
  await until('full screen', () => page.evaluate(() => !!document.fullscreenElement));
  await focused('iframe');
  xdotool('key', 'space');
  await isSaid(false);
});

// A hostile player that opens windows without end, and more of them after each click.
const greedy = `<!doctype html><a target="_blank" href="/watch" style="position: fixed; inset: 0">Its own page</a><script>
  const link = document.querySelector('a');
  const others = ['about:blank', '', 'kq://app/popout.html', 'data:text/html,Hi', 'ssh://example.org'];
  let clicks = 0;
  const grab = (times) => {
    for (let i = 0; i < times; ++i) {
      open('about:blank')?.document.write('Hi');
      link.dispatchEvent(new MouseEvent('click', { ctrlKey: true }));
    }
  };
  setTimeout(grab, 0, 1000);
  requestAnimationFrame(() => fetch('/shown'));
  link.onclick = (event) => {
    if (!event.isTrusted) return;
    setTimeout(grab, 100, 20);
    setTimeout(() => fetch('/clicked/' + clicks), 200);
    if (++clicks === 1) return;
    event.preventDefault();
    open(others.shift()).document.write('Hi');
  };
</script>`;

test('a click in the player opens its link in the browser, and nothing else opens anything', async (t) => {
  const server = await startServer(t);
  const { address: videos, asked } = await startServices(t, {
    [`/embed/${first}`]: (_, response) => response.setHeader('Content-Type', 'text/html').end(greedy),
  });
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify({ services: { videos } }));
  const system = systemOpener(t);
  const program = await startProgram(t, { env: { ...english.env, ...system.env }, home });
  const page = await program.page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Ana' });
  await shows(page, '.voice-dock', 'Ana · Lobby');
  await findVideo(page, `${videos}/watch?v=${first}`);
  await until('the player', () => asked.some((each) => each.includes('/embed/')));
  const { x, y } = await page.$eval('.together-player', (frame) => {
    const { left, top, width, height } = frame.getBoundingClientRect();
    return { x: Math.round(left + width / 2), y: Math.round(top + height / 2) };
  });
  const { id } = await program.window('Talvori KQ');
  await program.browser.disconnect(); // otherwise the debugger would pause new windows
  await until('its page', () => asked.some((each) => each.endsWith('/shown')));
  await sleep(1000);
  for (let i = 1; i <= 6; ++i) {
    execFileSync('xdotool', ['mousemove', '--window', id, x, y, 'click', 1].map(String));
    await until(`click ${i}`, () => asked.some((each) => each.endsWith(`/clicked/${i}`)));
  }
  await sleep(1000);
  assert.deepEqual(system.opened(), [`${videos}/watch`]);
  assert.equal(program.windows().length, 1);
});
