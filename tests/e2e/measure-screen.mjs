// Measures a screen share of 1920 x 1080 pixels between two programs. The screen first shows a scrolling text,
// without a viewer and then with one. After that it shows a game, and then the text again. Prints lines with a name
// and a number, see benchmarks/program.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { family, processorTime } from './processes.mjs';
import { buildFolder, ipc, startProgram } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const ends = [];
const run = { after: (end) => ends.unshift(end) };
const start = (program, args, options) => {
  const child = spawn(program, args, options);
  run.after(() => child.kill());
  return child;
};

const server = await startServer(run, '--video');
const screen = start('Xvfb', ['-displayfd', '1', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp']);
const [number] = await once(screen.stdout, 'data');
const env = { ...process.env, DISPLAY: `:${String(number).trim()}` };
start('openbox', [], { env });

const people = { Mira: { env: { ...english.env, DISPLAY: env.DISPLAY } }, Ana: english };
const [[owner, mira], [, ana]] = await Promise.all(
  Object.entries(people).map(async ([nickname, options]) => {
    const program = await startProgram(run, options);
    const page = await program.page('main');
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await shows(page, '.voice-dock', `${nickname} · Lobby`);
    return [program, page];
  }),
);

let shown;
function show(what) {
  const before = shown;
  shown = start(join(buildFolder, 'moving-screen'), [what], { env });
  if (before) setTimeout(() => before.kill(), 2000);
}

// Only the browser knows how many bytes the sharing program sends.
await mira.evaluate(() => {
  window.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(...wishes) {
      super(...wishes);
      window.sent = async () =>
        [...(await this.getStats()).values()].find(({ type }) => type === 'transport').bytesSent;
    }
  };
});
async function costs(name, work) {
  const used = () => family(owner.child.pid).reduce((sum, process) => sum + processorTime(process), 0);
  const now = async () => [performance.now(), used(), await mira.evaluate(() => window.sent())];
  const before = await now();
  await work();
  const [time, processor, bytes] = (await now()).map((each, i) => each - before[i]);
  console.log(`${name}_percent`, Math.round((100_000 * processor) / time));
  console.log(`${name}_kbit`, Math.round((8 * bytes) / time));
}

// Measures the delay of the shared pictures. Each picture contains the time when it was painted, see
// benchmarks/program/moving_screen.cpp.
async function watch(name, seconds) {
  const delays = await ana.evaluate(async (duration) => {
    const [side, bits] = [32, 24];
    const video = document.querySelector('.stage-large video');
    const delays = new Map();
    const read = async (now) => {
      const picture = new VideoFrame(video);
      const rect = { x: 0, y: 0, width: bits * side, height: side };
      const bytes = new Uint8Array(picture.allocationSize({ rect }));
      const [{ offset, stride }] = await picture.copyTo(bytes, { rect });
      picture.close();
      let time = 0;
      for (let bit = 0; bit < bits; bit++)
        if (bytes[offset + (side / 2) * stride + (bit + 0.5) * side] > 126) time += 2 ** bit;
      if (!delays.has(time)) delays.set(time, (now - time) % 2 ** bits);
    };
    const end = Date.now() + duration;
    while (Date.now() < end) {
      await new Promise((done) => video.requestVideoFrameCallback(done));
      await read(Date.now());
    }
    return [...delays.values()];
  }, 1000 * seconds);
  console.log(`${name}_pictures`, delays.length / seconds);
  console.log(`${name}_delay_ms`, delays.sort((a, b) => a - b)[delays.length >> 1]);
}

show('text');
await press(mira, 'Show your screen or camera');
await mira.locator('.pick-source li button').click();
await shows(ana, '.stage', 'Mira: screen');
await sleep(10_000);
await costs('unwatched', () => sleep(10_000));

const first = await ana.evaluate(async () => {
  const start = performance.now();
  [...document.querySelectorAll('.stage button')].find(({ innerText }) => innerText === 'Watch').click();
  for (;;) {
    const video = document.querySelector('.stage-large video');
    if (video) await new Promise((done) => video.requestVideoFrameCallback(done));
    if (video) return performance.now() - start;
    await new Promise((done) => setTimeout(done, 5));
  }
});
console.log('first_picture_ms', Math.round(first));
await sleep(10_000);
await costs('text', () => watch('text', 10));
show('game');
await sleep(25_000);
await costs('game', () => watch('game', 10));
show('text');
await sleep(5000);
await watch('text_after_game', 20);

for (const end of ends) await end();
process.exit();
