// Plays speech into virtual microphones, and records virtual loudspeakers.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { removeFolder, until } from './program.mjs';

const rate = 48; // samples per millisecond

// Loads a module into the sound server and returns its number.
export const plugIn = (...module) => execFileSync('pactl', ['load-module', ...module], { encoding: 'utf8' }).trim();

const others = new Map(); // the sound servers that `startOtherSound` has started, by their address
export const startSoundAgain = (server) => others.get(server).startAgain();
export const signalSound = (server, signal) => others.get(server).send(signal);

// Starts a second sound server with the same devices, as if it were on another computer. Returns its address for
// PULSE_SERVER.
export async function startOtherSound(test) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-sound-'));
  const script = fileURLToPath(new URL('../../scripts/sound-server', import.meta.url));
  const server = `unix:${folder}/pulse/native`;
  const ask = (...order) => execFileSync('pactl', [`--server=${server}`, ...order], { stdio: 'ignore' });
  let child;
  const start = async () => {
    child = spawn(script, [folder], { stdio: 'ignore', detached: true });
    await until('the other sound server', () => {
      try {
        return ask('info') ?? true;
      } catch {
        return false;
      }
    });
    for (const sink of ['speaker', 'micwire']) ask('load-module', 'module-null-sink', `sink_name=${sink}`);
    ask('load-module', 'module-remap-source', 'source_name=mic', 'master=micwire.monitor');
    ask('set-default-source', 'mic');
    ask('set-default-sink', 'speaker');
  };
  const stop = async () => {
    process.kill(-child.pid);
    await once(child, 'exit');
  };
  test.after(async () => {
    await stop();
    await removeFolder(folder);
  });
  await start();
  const startAgain = async () => {
    await stop();
    await start();
  };
  others.set(server, { startAgain, send: (signal) => process.kill(-child.pid, signal) });
  return server;
}

// Adds a loudspeaker with this name to the sound server. It is removed after the test.
export function plugInLoudspeaker(test, name) {
  const module = plugIn('module-null-sink', `sink_name=${name}`, `sink_properties=device.description=${name}`);
  test.after(() => execFileSync('pactl', ['unload-module', module]));
}

// Adds a virtual microphone with this name. It records all sound that is played into the loudspeaker `${name}-wire`.
// Both devices are removed after the test.
export function plugInMicrophone(test, name) {
  plugInLoudspeaker(test, `${name}-wire`);
  const properties = `source_properties=device.description=${name}`;
  plugIn('module-remap-source', `master=${name}-wire.monitor`, `source_name=${name}`, properties);
}

// Speaks these texts and returns the samples, with a pause of `pause` ms after each text.
export function speech(sayings, pause = 700) {
  const parts = sayings.map((text) => {
    const wave = execFileSync('espeak-ng', ['-a', '90', '--stdout', text]);
    return execFileSync('sox', ['-t', 'wav', '--ignore-length', '-', '-t', 'raw', '-r', '48000', '-c', '1', '-e', 'signed', '-b', '16', '-'], { input: wave, stdio: ['pipe', 'pipe', 'ignore'] });
  });
  return Buffer.concat(parts.flatMap((part) => [part, Buffer.alloc(2 * rate * pause)]));
}

// without `server`, `pactl` uses the sound server of this computer
const on = (server) => (server ? [`--server=${server}`] : []);

export async function play(sink, sound, server) {
  const player = spawn('pacat', [...on(server), `--device=${sink}`, '--rate=48000', '--channels=1', '--format=s16le', '--latency-msec=100']);
  player.stdin.end(sound);
  await once(player, 'exit');
}

// Starts to record a loudspeaker. The returned function ends the recording and returns the loudness of each
// millisecond (0 to 1) and the start time. `ear` can be a single channel: 'front-left' or 'front-right'.
export async function listen(sink, ear = 'mono', server) {
  const recorder = spawn('parec', [...on(server), `--device=${sink}.monitor`, '--rate=48000', '--channels=1', `--channel-map=${ear}`, '--format=s16le', '--latency-msec=11']);
  const chunks = [];
  const starts = [];
  let length = 0;
  recorder.stdout.on('data', (chunk) => {
    chunks.push(chunk);
    length += chunk.length;
    starts.push(performance.now() - length / 2 / rate);
  });
  await once(recorder.stdout, 'data');
  return async () => {
    recorder.kill();
    await once(recorder, 'exit');
    const bytes = Buffer.concat(chunks);
    const samples = new Int16Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + (bytes.length & ~1)));
    const levels = new Float32Array(Math.floor(samples.length / rate));
    for (let ms = 0; ms < levels.length; ++ms) {
      let energy = 0;
      for (let i = 0; i < rate; ++i) energy += samples[ms * rate + i] ** 2;
      levels[ms] = Math.sqrt(energy / rate) / 32768;
    }
    // `starts` contains an estimate of the recording's start for each piece of recorded sound. If the computer was
    // busy, a piece arrived late, and its estimate is too late as well. So the earliest estimates are the best.
    starts.sort((a, b) => a - b);
    return { samples, levels, start: starts[Math.floor(starts.length / 20)] };
  };
}

// Finds the words in a recording: stretches of sound with at least 300 ms of silence between them, as [first, last]
// in ms.
export function sayings({ levels }) {
  const found = [];
  levels.forEach((level, ms) => {
    if (level < 0.01) return;
    const last = found.at(-1);
    if (last && ms - last[1] < 300) last[1] = ms;
    else found.push([ms, ms]);
  });
  return found;
}

// Returns the frequency of a pure tone, or roughly the average frequency of a tune, in hertz; 0 = silence.
export function pitch({ samples, levels }) {
  let [turns, loud] = [0, 0];
  levels.forEach((level, ms) => {
    if (level < 0.005) return;
    loud++;
    for (let i = ms * rate; i < (ms + 1) * rate; i++) if (samples[i] < 0 !== samples[i + 1] < 0) turns++;
  });
  return loud > 100 ? (turns / 2 / loud) * 1000 : 0;
}

// Waits until this loudspeaker plays something.
export const soundFrom = (sink) =>
  until(`sound from ${sink}`, async () => {
    const stop = await listen(sink);
    await sleep(300);
    return sayings(await stop()).length > 0;
  });

// Searches the other recording for the word from `first` to `last`. Returns its delay in ms and its similarity (1 =
// equal).
export function findSaying(said, heard, [first, last]) {
  const shift = Math.round(said.start - heard.start);
  const from = Math.max(0, first - 20);
  const original = said.levels.subarray(from, last + 20);
  const size = (levels) => Math.hypot(...levels);
  let best = { delay: NaN, likeness: 0 };
  for (let delay = 0; delay < 500; ++delay) {
    const at = from + shift + delay;
    const copy = heard.levels.subarray(at, at + original.length);
    if (at < 0 || copy.length < original.length) continue;
    let product = 0;
    for (let i = 0; i < copy.length; ++i) product += copy[i] * original[i];
    const likeness = product / (size(copy) * size(original) || 1);
    if (likeness > best.likeness) best = { delay, likeness };
  }
  return best;
}
