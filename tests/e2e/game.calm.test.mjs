// A game plugin reports the positions of its players 20 times a second. This test measures how much processor time
// that costs, and how soon the user hears a new position.
// scripts/e2e tests/e2e/game.calm.test.mjs
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { installGame } from './plugin-home.mjs';
import { family, processorTime } from './processes.mjs';
import { hear, ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';
import { listen, plugInLoudspeaker } from './sound.mjs';

test('30 players who move', async (t) => {
  plugInLoudspeaker(t, 'elsewhere');
  const server = await startServer(t, '--people', '29', '--talkers', '1');
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const game = await installGame(home);
  const program = await startProgram(t, { home });
  const page = await program.page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Ann' });
  await until('the connection', async () => (await ipc(page, 'connection:get-state')) === 'connected');
  await ipc(page, 'voice:set-output-device', 'ma-elsewhere');
  const walk = (node) => [node, ...(node.children ?? []).flatMap(walk)];
  const [tree] = await ipc(page, 'connection:get-tree');
  const others = walk(tree).filter(({ id, meta }) => id.startsWith('u-') && !meta.isSelf);
  assert.equal(others.length, 30);

  const [plugin] = await ipc(page, 'plugins:enable', 'game');
  assert.equal(plugin?.running, true, JSON.stringify(plugin));
  let [step, volume] = [0, 1];
  const post = async () => {
    step++;
    const players = others.map(({ name }, i) => ({
      name,
      x: 20 * Math.sin(step / 20 + i),
      z: 20 * Math.cos(step / 30 + i),
      ...(name === 'Talker 1' && { volumeOverride: volume }),
    }));
    const body = JSON.stringify({ me: { x: 0, z: 0, yawDeg: step % 360 }, players });
    await fetch(game, { method: 'POST', body });
  };
  const play = async (duration) => {
    const start = performance.now();
    for (let at = 0; at < duration; at += 50) {
      await post();
      await sleep(Math.max(0, start + at + 50 - performance.now()));
    }
  };
  const used = () => family(program.child.pid).reduce((sum, each) => sum + processorTime(each), 0);
  const cost = async (work) => {
    const [before, start] = [used(), performance.now()];
    await work();
    return (100_000 * (used() - before)) / (performance.now() - start);
  };

  await play(2000);
  await until('the end of the game', async () => !(await ipc(page, 'voice:get-spatial-state')).pluginLocked);
  await sleep(500); // waits until all pages have received the last positions
  const told = await hear(page, 'voice:on-spatial-changed');
  const idle = await cost(() => sleep(10_000));
  assert.deepEqual(await told(), []);
  const start = performance.now();
  const busy = await cost(() => play(10_000));
  const most = (performance.now() - start) / 100 + 1; // ten a second; on a slow machine the game takes longer
  const events = (await told()).length;
  t.diagnostic(`${(busy - idle).toFixed(1)} % of a core more than ${idle.toFixed(1)} %; ${events} events in 10 s`);
  assert.ok(events > 50 && events <= most, `${events} events`);

  const delays = [];
  for (let i = 0; i < 12; i++) {
    volume = 1;
    await play(600);
    const stop = await listen('elsewhere');
    await play(300);
    volume = 0;
    const silenced = performance.now();
    await play(500);
    const { levels, start } = await stop();
    delays.push(start + levels.findLastIndex((level) => level > 0.003) - silenced);
  }
  delays.sort((a, b) => a - b);
  t.diagnostic(`heard after ${delays.map(Math.round).join(', ')} ms`);
  assert.ok(delays[6] < 100, `${delays[6]} ms`);
  assert.ok(busy - idle < 25, `${busy - idle} % of a core`); // usually at most 15 % if no other program is busy

  await ipc(page, 'plugins:disable', 'game');
  assert.equal((await ipc(page, 'voice:get-spatial-state')).pluginLocked, false);
  const stop = await listen('elsewhere');
  await sleep(1000);
  assert.ok((await stop()).levels.some((level) => level > 0.01), 'everybody is heard again');
});
