// In a quiet channel the program uses almost no processor time, since users leave its window open all day.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { family, processorTime, wakes } from './processes.mjs';
import { ipc, shell, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

test('nothing is drawn and no sound is worked on while nothing happens', async (t) => {
  const server = await startServer(t);
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const plugin = join(home, 'kq', 'plugins', 'quiet');
  mkdirSync(plugin, { recursive: true });
  writeFileSync(join(plugin, 'manifest.json'), '{"id": "quiet", "name": "Quiet", "version": "1", "permissions": [], "entry": "main.js"}');
  writeFileSync(join(plugin, 'main.js'), 'export const activate = () => {};');
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  await ipc(main, 'connection:connect', { address: server.address });
  await main.waitForSelector('.tree-row.self');
  // Waits for the hidden preloaded page. It must not use processor time, either.
  await program.pageAt('kq://app/index.html#waiting');
  // The hidden page of a plugin must not use processor time, either.
  assert.equal((await ipc(main, 'plugins:enable', 'quiet'))[0].running, true);

  // On a computer without a graphics card, the program uses no OpenGL, which saves memory, and no animations, which
  // saves processor time.
  if (!existsSync('/dev/dri')) {
    assert.doesNotMatch(readFileSync(`/proc/${program.child.pid}/maps`, 'utf8'), /libLLVM/);
    assert.equal(await main.evaluate(() => window.kq.hasGraphicsCard), false);
  }

  const threads = `/proc/${program.child.pid}/task`;
  const named = (name) =>
    readdirSync(threads).find((thread) => readFileSync(`${threads}/${thread}/comm`, 'utf8').startsWith(name));
  const turns = (name) => Number(readFileSync(`${threads}/${named(name)}/schedstat`, 'utf8').split(' ')[2]);
  // How often each thread would wake up in a second if it never rested, for example because it polled for changes. In
  // a quiet channel, the threads must wake up much less often.
  const busy = { VizCompositor: 60, 'kq-voice-tx': 50, 'kq-runtime': 20 };
  await sleep(3000);
  const before = Object.keys(busy).map(turns);
  await sleep(3000);
  for (const [i, name] of Object.keys(busy).entries()) {
    const perSecond = (turns(name) - before[i]) / 3;
    assert.ok(perSecond < 0.6 * busy[name], `${name}: ${perSecond} turns a second`);
  }

  // If a window is hidden during an animation, it must not send its last frame to the compositor again and again.
  await main.evaluate(() => void document.body.animate({ opacity: [0.9, 1] }, { duration: 700, iterations: Infinity }));
  for (let i = 0; i < 6; ++i) {
    await shell(main, 'window|hide');
    const rests = async () => {
      const shown = turns('VizCompositor');
      await sleep(500);
      return turns('VizCompositor') - shown < 10;
    };
    await until('the hidden window to rest', rests, 10_000);
    await shell(main, 'window|show');
    await sleep(200 + 30 * i);
  }

  // The program must not use a small sound buffer to save its own processor time. The sound server would then have to
  // ask the program for sound all the time.
  const speakers = JSON.parse(execFileSync('pactl', ['--format=json', 'list', 'sinks']));
  const { latency } = speakers.find(({ name }) => name === 'speaker');
  assert.ok(latency.configured >= 10_000, `served every ${latency.configured} µs`);
});

test('after a hidden start at login, the program and the loudspeaker sleep', async (t) => {
  const panel = spawn('trayer', '--edge top --align left --widthtype request --height 32'.split(' '));
  t.after(() => panel.kill());
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), '{"view": {"firstStartDone": true}}');
  writeFileSync(join(home, 'kq/autostart.json'), '{"startHidden": true}');
  const program = await startProgram(t, { home, args: ['--autostart'] });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  assert.equal(await shell(main, 'window|is_visible'), false);

  // The browser cleans up after the start, and other programs may disturb the measurement. So the test uses the
  // median of the last ten seconds.
  await until('silence', () => /speaker\t.*SUSPENDED/.test(execFileSync('pactl', ['list', 'short', 'sinks'])));
  const used = (measure) => family(program.child.pid).reduce((sum, each) => sum + measure(each), 0);
  const looks = [];
  const usual = (i) => looks.slice(-5).map((look) => look[i]).sort((a, b) => a - b)[2];
  const rests = () => usual(0) < 20 && usual(1) < 0.02;
  while (!rests() && looks.length < 30) {
    const before = [wakes, processorTime].map(used);
    await sleep(2000);
    looks.push([wakes, processorTime].map((measure, i) => (used(measure) - before[i]) / 2));
  }
  const found = `wakes ${usual(0)} times a second for ${(100 * usual(1)).toFixed(1)} % of a core`;
  t.diagnostic(`idle in the tray: ${found}`);
  assert.ok(rests(), found);
});
