// A network share does not answer. All other functions of the program still work, and the user can quit.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { twoPeople } from './conversation.mjs';
import { hum } from './hum.mjs';
import { ipc, removeFolder, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';
import { listen } from './sound.mjs';

function makeShares(folder) {
  const library = join(folder, 'silent-share.so');
  const source = fileURLToPath(new URL('silent-share.c', import.meta.url));
  execFileSync('clang-19', ['-shared', '-fPIC', '-o', library, source]);
  return library;
}

test('a silent network share', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const library = makeShares(home);
  const program = await startProgram(t, { home, env: { LD_PRELOAD: library } });
  const config = join(home, 'server.json');
  writeFileSync(config, JSON.stringify({ files: { folder: join(home, 'store'), diskSpace: 1_000_000 } }));
  const server = await startServer(t, config);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');

  const share = join(home, 'silent-share');
  mkdirSync(share);
  const files = Array.from('abcdef', (name) => join(share, name));
  files.forEach((file) => writeFileSync(file, 'x'));
  const waiting = files.map((sourcePath) =>
    ipc(page, 'connection:upload-channel-file', { channelId: 1, path: '/', sourcePath }).catch(() => 'the end'),
  );
  const letter = join(home, 'letter.txt');
  writeFileSync(letter, 'Dear Ana');
  await ipc(page, 'connection:upload-channel-file', { channelId: 1, path: '/', sourcePath: letter });

  // Another share fails during uploads and downloads of its files. The transfers that are queued behind them must
  // still start.
  const dying = join(home, 'dying-share');
  mkdirSync(dying);
  const upload = (sourcePath) => ipc(page, 'connection:upload-channel-file', { channelId: 1, path: '/', sourcePath });
  const download = (destinationPath) =>
    ipc(page, 'connection:download-channel-file', { channelId: 1, path: '/', name: 'letter.txt', destinationPath });
  for (const move of [upload, download]) {
    for (const name of ['g', 'h', 'i', 'j']) {
      if (move === upload) writeFileSync(join(dying, name), 'x');
      waiting.push(move(join(dying, name)).catch(() => 'the end'));
    }
    await move(letter);
  }
  assert.equal(await Promise.race([...waiting, ipc(page, 'bookmarks:list').then(() => 'the others go on')]), 'the others go on');
  const address = `localhost:${server.address.split(':')[1]}`;
  assert.equal(await ipc(page, 'connection:connect', { address, nickname: 'Ana', newTab: true }), 'connected');
  await ipc(page, 'app:patch-view-preferences', { treeWidth: 222 });
  const stored = () => JSON.parse(readFileSync(join(home, 'kq/settings.json'), 'utf8')).view.treeWidth;
  await until('the settings', () => stored() === 222);
  program.child.kill();
  assert.equal(await program.exit, 0);
});

test('people hear each other while the share with their homes stands still', async (t) => {
  const share = mkdtempSync(join(tmpdir(), 'resting-share-'));
  const sign = join(share, 'rests');
  Object.assign(process.env, { LD_PRELOAD: makeShares(share), TMPDIR: share, SHARE_RESTS: sign });
  const { speaker, listener } = await twoPeople(t);
  t.after(() => removeFolder(share));
  hum(t, 60);
  await sleep(2000);
  writeFileSync(sign, '');
  // Makes both programs write to their logs, which are on the network share that no longer answers.
  for (const page of [speaker, listener]) ipc(page, 'app:log-renderer-error', { message: 'slow' }).catch(() => {});
  await sleep(2000);
  const stop = await listen('elsewhere');
  await sleep(8000);
  const { levels } = await stop();
  rmSync(sign);
  const heard = levels.filter((level) => level > 0.01).length / levels.length;
  assert.ok(heard > 0.8, `heard ${heard}`);
});
