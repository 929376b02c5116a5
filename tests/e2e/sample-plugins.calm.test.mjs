// Tests the sample plugins from tests/plugins and docs/plugins.md with two real users. Authors of plugins copy these
// samples.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { say, startPerson } from './people.mjs';
import { installGame } from './plugin-home.mjs';
import { until } from './program.mjs';
import { shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { listen, sayings } from './sound.mjs';

const at = (path) => fileURLToPath(new URL(`../../${path}`, import.meta.url));
const keyboard = (...orders) => execFileSync('xdotool', orders);

test('the sample plugins', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  for (const name of ['soundboard', 'team'])
    cpSync(at(`tests/plugins/${name}`), join(home, 'kq', 'plugins', name), { recursive: true });
  const gameAddress = await installGame(home);
  const server = await startServer(t);
  const mira = await startPerson(t, 'Mira', { home });
  const ana = await startPerson(t, 'Ana');
  assert.equal(await mira.connect((await startServer(t)).address), 'connected'); // Mira is also on a second server
  for (const { connect } of [mira, ana])
    assert.equal(await connect(server.address, { defaultChannel: 'Games/Chess', newTab: true }), 'connected');
  await Promise.all([mira.sees('Ana'), ana.sees('Mira')]);

  const turnOn = async (id) => {
    const list = await mira.ask('plugins:enable', id);
    assert.equal(list.find?.((each) => each.id === id).running, true, JSON.stringify(list));
  };
  const open = async (id, title) => {
    assert.deepEqual(await mira.ask('plugins:open-ui', id), { ok: true });
    await mira.program.window(title);
    return until('its page', async () => {
      for (const page of await mira.program.browser.pages())
        if (page.url().startsWith('http://127.0.0.1') && (await page.title()) === title) return page;
    });
  };

  await t.test('the first one of the manual', async () => {
    const [, manifest, script] = /```json\n(.*?)```.*?```js\n(.*?)```/s.exec(readFileSync(at('docs/plugins.md'), 'utf8'));
    const folder = join(home, 'kq', 'plugins', 'hello');
    mkdirSync(folder);
    writeFileSync(join(folder, 'manifest.json'), manifest);
    writeFileSync(join(folder, 'main.js'), script);
    await turnOn('hello');
    await say(mira, ana, ['hello']);
    for (const line of ['Mira talks', 'Mira is silent'])
      await until(line, () => mira.program.output.includes(`[plugin:hello] ${line}`));
    await mira.ask('plugins:disable', 'hello');
  });

  await t.test('soundboard: others hear what a key plays, also after it was started anew', async () => {
    const song = join(home, 'song.wav');
    execFileSync('sox', ['-n', '-r', '48000', '-c', '1', song, 'synth', '1', 'sine', '440', 'gain', '-6']);
    await turnOn('soundboard');
    const page = await open('soundboard', 'Soundboard');
    await page.locator('#add').click();
    keyboard('windowactivate', '--sync', (await mira.program.window('Plugin Soundboard: Add sounds')).id);
    keyboard('type', song);
    keyboard('key', 'Return');
    await page.waitForSelector('main button');

    const isHeard = async (start) => {
      const stop = await listen(ana.loudspeaker);
      await start();
      await sleep(2500);
      const heard = sayings(await stop());
      return { heard, length: heard.reduce((sum, [first, last]) => sum + last - first, 0) };
    };
    const press = () => keyboard('key', 'ctrl+alt+1');
    const click = () => page.locator('main button').click();
    for (const [way, start] of Object.entries({ click, press })) {
      const { heard, length } = await isHeard(start);
      assert.ok(length > 800 && length < 1300, `${way}: from and to ${JSON.stringify(heard)} ms`);
    }
    const list = await mira.ask('plugins:restart', 'soundboard');
    assert.equal(list.find(({ id }) => id === 'soundboard').running, true);
    assert.ok(!mira.program.windows().some(({ title }) => title === 'Soundboard'));
    await until('the key', async () => (await isHeard(press)).length > 800);
    await mira.ask('plugins:disable', 'soundboard');
    assert.deepEqual((await isHeard(press)).heard, []);
  });

  await t.test('game: players who are far away are not heard', async () => {
    await turnOn('game');
    let place = { x: 0, z: 1 };
    const game = setInterval(() => {
      const body = JSON.stringify({ me: { x: 0, z: 0, yawDeg: 0 }, players: [{ name: 'Ana', ...place }] });
      fetch(gameAddress, { method: 'POST', body }).catch(() => {});
    }, 50);
    const { connections } = await mira.ask('connection:list');
    const lookAt = ({ id }) => mira.ask('connection:set-active', { connectionId: id });
    await lookAt(connections[0]);
    await until('her place', async () => (await mira.ask('voice:get-spatial-state')).clients.length === 1);
    await lookAt(connections[1]);
    const loudness = async () => {
      const heard = await say(ana, mira, ['garden']);
      return heard[0].likeness;
    };
    assert.ok((await loudness()) > 0.8);
    place = { x: 0, z: 100 };
    await sleep(500);
    assert.ok((await loudness()) < 0.5);
    await shows(mira.page, '.voice-dock', '“Game” decides whom you hear');
    clearInterval(game);
    await until('the end of the game', async () => !(await mira.ask('voice:get-spatial-state')).pluginLocked);
    assert.ok((await loudness()) > 0.8);
    await mira.ask('plugins:disable', 'game');
  });

  await t.test('team: shows who talks, and moves the user to the team', async () => {
    await turnOn('team');
    const page = await open('team', 'Team');
    const press = async (name) => {
      await page.locator(`[name=${name}]`).click();
      await page.waitForNetworkIdle().catch(() => {});
      assert.equal(await page.$eval('output', (output) => output.textContent), '');
    };
    await page.type('[name=tag]', '[RED]');
    await page.type('[name=members]', 'Ana');
    await press('save');
    await mira.ask('connection:join-channel', { channelId: 'ch-1' });
    await press('join');
    const { parentId } = await ana.sees('[RED] Mira');
    assert.equal(parentId, (await ana.sees('Ana')).parentId);
    const { clientIds } = (await mira.ask('voice:get-state')).whisperTarget;
    assert.deepEqual(clientIds, [(await mira.sees('Ana')).meta.clid]);

    const shown = page.waitForFunction(() => document.querySelector('li')?.textContent === 'Ana');
    await say(ana, mira, ['hello']);
    await shown;
    await page.waitForFunction(() => !document.querySelector('li'));
    await mira.ask('plugins:disable', 'team');
    assert.equal((await mira.ask('voice:get-state')).whisperTarget, null);
    await until('its end', () => !mira.program.windows().some(({ title }) => title === 'Team'));
  });
});
