// Headsets are unplugged and sound servers restart. The conversation goes on without any action of the user.
import assert from 'node:assert/strict';
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { hum, humLoudness } from './hum.mjs';
import { hear, ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { plugIn, soundFrom } from './sound.mjs';

const soundServer = fileURLToPath(new URL('../../scripts/sound-server', import.meta.url));

// Starts a sound server without devices. The test and the programs that it starts use it.
function ownSoundServer(t) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-sound-'));
  const socket = join(folder, 'pulse', 'native');
  process.env.PULSE_SERVER = `unix:${socket}`;
  let child;
  const stop = async () => {
    if (child.kill()) await once(child, 'exit');
  };
  t.after(() => stop().then(() => rmSync(folder, { recursive: true })));
  const start = () => {
    child = spawn(soundServer, [folder], { stdio: 'ignore', detached: true });
    return until('the sound server', () => spawnSync('pactl', ['info']).status === 0);
  };
  const freeze = (frozen) => process.kill(-child.pid, frozen ? 'SIGSTOP' : 'SIGCONT');
  return { start, stop, freeze };
}

// Plugs in a simulated headset. Returns the ids of its sound-server modules, in the order in which they can be
// unloaded.
function plugInHeadset() {
  const speaker = plugIn('module-null-sink', 'sink_name=headset');
  const wire = plugIn('module-null-sink', 'sink_name=micwire');
  makeUsual('sink', 'headset');
  return [plugInMicrophone(), wire, speaker];
}
function plugInMicrophone(wire = 'micwire') {
  const module = plugIn('module-remap-source', `master=${wire}.monitor`, 'source_name=mic');
  makeUsual('source', 'mic');
  return module;
}
function makeUsual(kind, name) {
  // the command fails until the new device exists, so repeat it
  while (spawnSync('pactl', [`set-default-${kind}`, name]).status !== 0);
}
const pullOut = (...parts) => parts.forEach((part) => execFileSync('pactl', ['unload-module', part]));

// The test stops the main thread of PipeWire's sound server for some seconds, but not its audio thread. After that,
// the server no longer knows how much of the program's sound it has buffered. The user must still hear the others.
test('people are heard again after a hang of PipeWire', { skip: process.env.KQ_SOUND !== 'pipewire' }, async (t) => {
  const server = await startServer(t, '--talkers', '1');
  const main = await (await startProgram(t)).page('main');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address }), 'connected');
  await soundFrom('speaker');
  const folder = process.env.PULSE_SERVER.replace(/^unix:|\/pulse\/native$/g, '');
  const processes = execFileSync('pgrep', ['-U', String(process.getuid()), '-x', 'pipewire-pulse'], { encoding: 'utf8' }).trim().split('\n');
  const ours = processes.find((id) => readFileSync(`/proc/${id}/environ`, 'utf8').includes(`XDG_RUNTIME_DIR=${folder}\0`));
  for (let time = 0; time < 3; ++time) {
    execFileSync('python3', [fileURLToPath(new URL('hold-thread.py', import.meta.url)), ours, '3.5']);
    await sleep(500);
    await soundFrom('speaker');
  }
});

test('the settings know which devices are there, and which microphone works', async (t) => {
  const sound = ownSoundServer(t);
  await sound.start();
  plugInHeadset();
  const program = await startProgram(t, english);
  await ipc(await program.page('main'), 'app:open-settings-window', { page: 'microphone' });
  const settings = await program.page('settings');
  const page = '.settings-page';
  const choose = async (name) => {
    await settings.locator(`${page} .select button`).click();
    await settings.locator(`::-p-aria([name="${name}"][role="option"])`).click();
  };
  plugIn('module-null-sink', 'sink_name=wire');
  const webcam = plugIn('module-remap-source', 'master=wire.monitor', 'source_name=w', 'source_properties=device.description=Webcam');
  hum(t);
  await shows(settings, page, 'Your microphone works');
  await choose('Webcam');
  await shows(settings, page, 'Say something');
  pullOut(webcam);
  await shows(settings, page, 'Webcam (not plugged in)');
});

test('after the headset is pulled out, the user reads which microphone is used', async (t) => {
  const sound = ownSoundServer(t);
  await sound.start();
  const server = await startServer(t);
  plugIn('module-null-sink', 'sink_name=wire');
  plugIn('module-remap-source', 'master=wire.monitor', 'source_name=l', 'source_properties=device.description=Laptop');
  const [headset] = plugInHeadset();
  const program = await startProgram(t, english);
  const main = await program.page('main');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address }), 'connected');
  // waits until the chat has replaced the welcome page, because that page also shows which microphone is used
  await main.waitForSelector('.chat-area');
  hum(t);
  await until("the user's voice", async () => (await ipc(main, 'voice:get-state')).talking);
  pullOut(headset);
  const notes = '.voice-dock-notes';
  await shows(main, notes, 'is not plugged in: “Laptop” takes its place');
  await main.locator(`${notes} .link-btn`).click();
  const settings = await program.page('settings');
  await shows(settings, '.settings-page', '“Laptop” takes its place');
  await ipc(settings, 'voice:stop-mic-level-test');
  await until('no note', () => main.evaluate((notes) => !document.querySelector(notes)?.innerText.includes('Laptop'), notes));
});

test("a video that was turned down in the system's mixer does not turn down the voices", async (t) => {
  await ownSoundServer(t).start();
  plugInHeadset();
  const main = await (await startProgram(t)).page('main');
  const stream = (matches) =>
    until('the sound', () => {
      const all = JSON.parse(execFileSync('pactl', ['-f', 'json', 'list', 'sink-inputs'], { encoding: 'utf8' }));
      return all.find(matches);
    });
  const isVoice = ({ properties }) => properties['media.name'] === 'Voice';
  const before = await stream(isVoice);
  await main.evaluate(() => {
    const sound = new AudioContext();
    const tone = new OscillatorNode(sound);
    tone.connect(sound.destination);
    tone.start();
  });
  const video = await stream((each) => !isVoice(each));
  execFileSync('pactl', ['set-sink-input-volume', String(video.index), '20%']);
  await ipc(main, 'voice:set-output-device', 'default'); // opens the loudspeaker anew
  const after = await stream((each) => isVoice(each) && each.index !== before.index);
  assert.equal(after.volume['front-left'].value_percent, '100%');
});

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

  let headset;
  await t.test('when there was no sound server at the start', async (part) => {
    await saysWhatIsMissing();
    await sound.start();
    const microphone = await until('the loudspeaker that is none', () => {
      try {
        return plugInMicrophone('auto_null');
      } catch {
        return null;
      }
    });
    await state('the missing loudspeaker', ({ audioErrorKind }) => audioErrorKind === 'loudspeaker');
    pullOut(microphone);
    headset = plugInHeadset();
    await hearsAndIsHeard(part);
  });

  await t.test('when the only headset was pulled out', async (part) => {
    pullOut(...headset);
    await saysWhatIsMissing();
    headset = plugInHeadset();
    await hearsAndIsHeard(part);
  });

  const saysThatItIsSilent = () =>
    state('the complaint', ({ audioError }) => audioError === 'Mikrofon fehlgeschlagen: Das Gerät antwortet nicht');

  await t.test('when the sound server has hung for a while', async (part) => {
    sound.freeze(true);
    await saysThatItIsSilent();
    sound.freeze(false);
    await hearsAndIsHeard(part);
  });

  const recordings = () => {
    const all = JSON.parse(execFileSync('pactl', ['-f', 'json', 'list', 'source-outputs'], { encoding: 'utf8' }));
    return all.filter(({ properties }) => properties['application.name'] === 'Talvori KQ');
  };

  await t.test('when a device takes long to start, and the user has chosen again meanwhile', async (part) => {
    sound.freeze(true);
    for (let time = 0; time < 2; ++time) {
      await ipc(main, 'voice:set-input-device', 'default');
      await saysThatItIsSilent();
      await sleep(1500);
    }
    sound.freeze(false);
    await hearsAndIsHeard(part);
    await until('one open microphone', () => recordings().length === 1);
  });

  await t.test('and the system tells when its mixer keeps the microphone silent', async () => {
    // The user can mute the microphone in the system's mixer for all programs, or only for this program.
    for (const line of [
      ['set-source-mute', 'mic'],
      ['set-source-output-mute', String(recordings()[0].index)],
    ]) {
      const mute = (is) => execFileSync('pactl', [...line, String(is)]);
      mute(1);
      await state('the hint', ({ audioErrorWords }) => audioErrorWords.key === 'failure.microphoneMuted');
      mute(0);
      await state('no hint', ({ audioError }) => audioError === '');
    }
  });

  await t.test("and the microphone is found when the system's default source is a loudspeaker's monitor", async (part) => {
    makeUsual('source', 'headset.monitor');
    await sleep(2000);
    const list = (what) => execFileSync('pactl', ['list', 'short', what], { encoding: 'utf8' }).split('\n');
    const [speaker] = list('sources').find((each) => each.includes('headset.monitor')).split('\t');
    // The system's default microphone is now a "monitor", which records what the loudspeaker plays. No program may
    // record from it.
    assert.deepEqual(list('source-outputs').filter((each) => each.split('\t')[1] === speaker), []);
    await hearsAndIsHeard(part);
    makeUsual('source', 'mic');
  });

  await t.test('and a recording stays whole though the microphone was away', async (part) => {
    const times = [performance.now()];
    await ipc(main, 'voice:start-recording');
    times.push(performance.now());
    const [microphone] = headset;
    pullOut(microphone);
    await sleep(5000);
    headset[0] = plugInMicrophone();
    hum(part);
    await state('the open microphone', ({ audioError, talking }) => talking && audioError === '');
    await sleep(3000);
    times.push(performance.now());
    const [length, loudness] = await main.evaluate(async () => {
      const { data } = await window.kq.ipc('voice:stop-recording', {});
      const samples = new Int16Array(data.buffer, 44);
      // checks only the last 2 s of the recording, since the computer may have stalled before
      const end = samples.subarray(-2 * 48_000);
      return [samples.length / 48_000, Math.sqrt(end.reduce((sum, sample) => sum + sample ** 2, 0) / end.length) / 32_768];
    });
    // On a busy machine, starting and stopping the recording can take a while.
    const [least, most] = [times[2] - times[1], performance.now() - times[0]].map((each) => each / 1000);
    assert.ok(length > least - 2 && length < most + 2, `${length} of ${least} to ${most} s`);
    assert.ok(loudness > humLoudness / 2, `what the user said last stands at its end: ${loudness}`);
  });

  // If only the microphone is unplugged, the sound server offers the loudspeaker's own output as a microphone
  // instead.
  await t.test('but never what the loudspeaker plays, when only the microphone was pulled out', async (part) => {
    await state('silence', ({ talking }) => !talking);
    hum(part, 30, 'headset');
    await soundFrom('headset');
    const states = await hear(main, 'voice:on-state-changed');
    let [microphone] = headset;
    for (let time = 0; time < 3; ++time) {
      pullOut(microphone);
      await state('the complaint', ({ audioError }) => audioError === 'Kein Mikrofon gefunden');
      microphone = plugInMicrophone();
      await state('the open microphone', ({ audioError }) => audioError === '');
    }
    assert.equal((await states()).filter(({ talking }) => talking).length, 0);

    // In the system's mixer, the user can choose that the program records the loudspeaker instead of the microphone.
    // Others then hear what the loudspeaker plays.
    //
    // The program first needs some time to find the new microphone. The test repeats the choice, because PipeWire 0.3
    // can mistake it for "the default device" if a program such as `pactl` has just started.
    await sleep(3000);
    const [{ index, source }] = recordings();
    await until('the other device', async () => {
      execFileSync('pactl', ['move-source-output', index, 'headset.monitor']);
      await sleep(500);
      return recordings()[0].source !== source;
    });
    await state('the sound of the loudspeaker', ({ talking }) => talking);
  });

  await t.test('when the sound server starts anew', async (part) => {
    await sound.stop();
    await saysWhatIsMissing();
    await sound.start();
    plugInHeadset();
    await hearsAndIsHeard(part);
  });
});
