// Pictures from other users cannot freeze the window or fill the memory.
import assert from 'node:assert/strict';
import { readFileSync, readdirSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';

// An animated GIF of a single colour. The file has only a few kB, even if the picture has millions of pixels.
function movingGif(width, height, frames = 2) {
  const packed = [];
  let [bits, count, each] = [0, 0, 3];
  const code = (number) => {
    bits |= number << count;
    for (count += each; count >= 8; count -= 8, bits >>>= 8) packed.push(bits & 255);
  };
  // Compresses a picture of a single colour with LZW, the compression of GIF files. Each code stands for a run of
  // pixels: code 0 for one pixel, code 6 for two, code 7 for three, and so on. After code 4095 the table of codes is
  // full. Code 4 clears the table, and the next runs are short again.
  for (let left = width * height, next = 4096; left > 0; next++) {
    if (next > 4095) {
      code(4);
      each = 3;
      next = 5;
    }
    const pixels = Math.min(left, next === 5 ? 1 : next - 4);
    code(pixels === 1 ? 0 : pixels + 4);
    left -= pixels;
    if (next + 1 === 1 << each && each < 12) each++;
  }
  code(5);
  if (count > 0) packed.push(bits & 255);
  const size = [width & 255, width >> 8, height & 255, height >> 8];
  const blocks = [];
  for (let at = 0; at < packed.length; at += 255) {
    const block = packed.slice(at, at + 255);
    blocks.push(block.length, ...block);
  }
  const frame = [0x21, 0xf9, 4, 0, 5, 0, 0, 0, 0x2c, 0, 0, 0, 0, ...size, 0, 2, ...blocks, 0];
  const head = [...Buffer.from('GIF89a'), ...size, 0x80, 0, 0, 200, 0, 0, 255, 255, 255];
  return [...head, ...Array.from({ length: frames }, () => frame).flat(), 0x3b];
}

// The memory of the program with all its child processes, in MB.
function memoryOf(pid) {
  const resident = (id) => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1] ?? 0) / 1024;
  const parent = (id) => Number(/PPid:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))[1]);
  let sum = 0;
  for (const id of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      let at = Number(id);
      while (at > 1 && at !== pid) at = parent(at);
      if (at === pid) sum += resident(id);
    } catch {
      // The process has just ended.
    }
  }
  return sum;
}

test('moving pictures of 64 million pixels leave the window in peace', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const mira = await program.page('main');
  const mallory = await (await startProgram(t, english)).page('main');
  for (const [page, nickname] of [[mallory, 'Mallory'], [mira, 'Mira']]) {
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }
  await shows(mira, '.app-shell', 'Mallory');

  const gif = movingGif(7999, 7999);
  const marks = [];
  for (let i = 0; i < 3; i++) {
    const stored = await mallory.evaluate(
      (bytes) => window.kq.ipc('chat:upload-image', { channelId: 'ch-1', password: '', data: Uint8Array.from(bytes) }),
      gif,
    );
    marks.push(`[img]${stored.cid}${stored.path}/${stored.name}[/img]`);
  }
  // The program also preloads a page for the next window. Its memory must not count.
  const next = await program.pageAt('kq://app/index.html#waiting');
  await until('the preloaded page', () => next.evaluate(() => document.documentElement.dataset.scheme).catch(() => null));
  const before = memoryOf(program.child.pid);
  let [most, longest, over] = [0, 0, false];
  const watch = (async () => {
    for (; !over; await sleep(50)) {
      const start = Date.now();
      await mira.evaluate(() => new Promise((done) => requestAnimationFrame(done)));
      longest = Math.max(longest, Date.now() - start);
      most = Math.max(most, memoryOf(program.child.pid) - before);
    }
  })();
  await ipc(mallory, 'chat:send-message', { channelId: 'ch-1', text: marks.join('') });
  const areThere = () =>
    mira.evaluate(() => {
      const all = [...document.querySelectorAll('.chat-picture img')];
      return all.length === 3 && all.every((each) => each.complete && each.naturalWidth > 0);
    });
  await until('the pictures', areThere)
    .then(() => sleep(1_000))
    .finally(() => (over = true));
  await watch;
  t.diagnostic(`the window answered after ${longest} ms at the latest, with ${most.toFixed(0)} MB more`);
  assert.ok(longest < 800, `${longest} ms`);
  assert.ok(most < 400, `${most} MB`);
});
