// Headsets are pulled out and sound servers start anew; the conversation goes on by itself.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { hum } from './hum.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';
import { plugIn, soundFrom } from './sound.mjs';

// A sound server without devices, for this test and the programs that it starts.
function ownSoundServer(t) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-sound-'));
  const socket = join(folder, 'native');
  process.env.PULSE_SERVER = `unix:${socket}`;
  let child;
  const stop = async () => {
    if (child.kill()) await once(child, 'exit');
  };
  t.after(() => stop().then(() => rmSync(folder, { recursive: true })));
  const start = () => {
    const door = `module-native-protocol-unix socket=${socket} auth-anonymous=1`;
    const env = { ...process.env, HOME: folder, XDG_RUNTIME_DIR: folder };
    child = spawn('pulseaudio', ['-n', '--exit-idle-time=-1', '--daemonize=no', '-L', door], { env, stdio: 'ignore' });
    return until('the sound server', () => existsSync(socket));
  };
  return { start, stop };
}

// Gives the way to pull it out.
function plugInHeadset() {
  const modules = [
    plugIn('module-null-sink', 'sink_name=micwire'),
    plugIn('module-null-sink', 'sink_name=headset'),
    plugIn('module-remap-source', 'master=micwire.monitor', 'source_name=mic'),
  ];
  execFileSync('pactl', ['set-default-sink', 'headset']);
  return () => modules.reverse().forEach((module) => execFileSync('pactl', ['unload-module', module]));
}

test('sound comes back by itself', async (t) => {
  const sound = ownSoundServer(t);
  const server = await startServer(t, '--talkers', '1');
  const main = await (await startProgram(t)).page('main');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address }), 'connected');
  const state = (what, holds) => until(what, async () => holds(await ipc(main, 'voice:get-state')));

  const saysWhatIsMissing = () => state('the complaint', ({ audioError, talking }) => /^Kein /.test(audioError) && !talking);
  async function hearsAndIsHeard(part) {
    hum(part);
    await state('the open microphone', ({ audioError, talking }) => talking && audioError === '');
    await soundFrom('headset');
  }

  let pullOut;
  await t.test('when there was no sound server at the start', async (part) => {
    await saysWhatIsMissing();
    await sound.start();
    pullOut = plugInHeadset();
    await hearsAndIsHeard(part);
  });

  await t.test('when the only headset was pulled out', async (part) => {
    pullOut();
    await saysWhatIsMissing();
    plugInHeadset();
    await hearsAndIsHeard(part);
  });

  await t.test('when the sound server starts anew', async (part) => {
    await sound.stop();
    await saysWhatIsMissing();
    await sound.start();
    plugInHeadset();
    await hearsAndIsHeard(part);
  });
});
