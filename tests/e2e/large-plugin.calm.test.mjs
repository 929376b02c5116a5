// A large plugin is installed and updated while the user talks. The user waits only for the download, and the
// conversation is not disturbed.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { hum } from './hum.mjs';
import { allocated } from './processes.mjs';
import { ipc, startProgram } from './program.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';
import { listen, plugInLoudspeaker } from './sound.mjs';

// An archive of 50 MB with 2,000 files. Half of them are sounds, which an update keeps.
function makeArchive(home) {
  const folder = join(home, 'large');
  mkdirSync(join(folder, 'sounds'), { recursive: true });
  const manifest = { id: 'large', name: 'Large', version: '1.0', permissions: [], entry: 'main.js' };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'main.js'), 'export function activate() {}');
  for (let i = 0; i < 1998; i++) writeFileSync(join(folder, i % 2 ? 'sounds' : '.', `${i}.wav`), randomBytes(25_000));
  execFileSync('python3', ['-m', 'zipfile', '-c', join(home, 'large.zip'), folder]);
  return readFileSync(join(home, 'large.zip'));
}

test('a large plugin comes while somebody talks', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const archive = makeArchive(home);
  const catalog = await startServices(t);
  let lastByte;
  catalog.answers['/large'] = (_, response) => response.end(archive, () => (lastByte = performance.now()));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify({ services: catalog.services, view: { eventSounds: false } }));

  plugInLoudspeaker(t, 'elsewhere');
  const server = await startServer(t);
  const program = await startProgram(t, { home });
  const page = await program.page('main');
  const ada = await (await startProgram(t)).page('main');
  for (const [who, nickname] of [[page, 'Bob'], [ada, 'Ada']])
    assert.equal(await ipc(who, 'connection:connect', { address: server.address, nickname }), 'connected');
  await ipc(page, 'voice:set-muted', true);
  await ipc(page, 'voice:set-output-device', 'ma-elsewhere');
  hum(t, 60);
  await sleep(3000);

  for (const what of ['install', 'update']) {
    const stop = await listen('elsewhere');
    const watch = page.evaluate(async () => {
      window.waits = [];
      for (window.isWatching = true; window.isWatching; await new Promise((done) => setTimeout(done, 10))) {
        const start = performance.now();
        await window.kq.ipc('connection:get-state', null);
        window.waits.push(performance.now() - start);
      }
    });
    const before = allocated(program.child.pid);
    let most = before;
    const sampling = setInterval(() => (most = Math.max(most, allocated(program.child.pid))), 50);
    const list = await ipc(page, 'plugins:install-from-url', { catalogId: '7', downloadUrl: `${catalog.address}/large` });
    const seconds = (performance.now() - lastByte) / 1000;
    clearInterval(sampling);
    await sleep(300);
    const waits = (await page.evaluate(() => ((window.isWatching = false), window.waits))).sort((a, b) => a - b);
    await watch;
    const { levels } = await stop();
    assert.equal(list[0]?.id, 'large', JSON.stringify(list));
    let [gap, longest] = [0, 0];
    for (const level of levels.subarray(50, -50)) longest = Math.max(longest, (gap = level < 0.02 ? gap + 1 : 0));
    const [growth, wait] = [(most - before) / 1e6, waits[Math.floor(waits.length * 0.95)]];
    t.diagnostic(
      `${what}: ${seconds.toFixed(2)} s after the last byte, ${growth.toFixed(1)} MB more memory, ` +
        `pages wait ${wait.toFixed(0)} ms, ${waits.at(-1).toFixed(0)} ms at most, the voice is silent for ${longest} ms`,
    );
    assert.ok(seconds < 3 && growth < 20 && wait < 50 && longest < 40);
  }
});
