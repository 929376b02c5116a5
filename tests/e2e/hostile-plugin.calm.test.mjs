// A hostile plugin can always be switched off, leaves nothing behind and does not disturb the voice.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startHostilePlugin } from './hostile-plugin.mjs';
import { hum } from './hum.mjs';
import { say, startPerson } from './people.mjs';
import { ipc, until } from './program.mjs';
import { startServer } from './server.mjs';
import { listen } from './sound.mjs';

test('a hostile plugin can always be switched off', async (t) => {
  const { main, tries, entry } = await startHostilePlugin(t);
  const off = async () => {
    const before = Date.now();
    await ipc(main, 'plugins:disable', 'hostile');
    assert.ok(Date.now() - before < 6500, `${Date.now() - before} ms`);
    const { running, error } = await entry();
    assert.deepEqual([running, error], [false, undefined]);
  };
  for (const attempt of ['hang', 'leave', 'close', 'reload']) {
    assert.deepEqual(await tries(attempt), { ok: true });
    await off();
    await ipc(main, 'plugins:enable', 'hostile');
  }
});

test('no flood of a hostile plugin interrupts the voice, and nothing of the plugin stays', async (t) => {
  const server = await startServer(t);
  const { folder, mira, main, tries } = await startHostilePlugin(t);
  const ana = await startPerson(t, 'Ana');
  for (const { connect } of [mira, ana]) assert.equal(await connect(server.address), 'connected');
  const person = (await mira.sees('Ana')).meta.clid;
  const song = ['synth', '60', 'sine', '440', 'gain', '-6'];
  execFileSync('sox', ['-n', '-r', '48000', '-c', '1', join(folder, 'song.wav'), ...song]);
  const own = () => mira.program.windows().filter(({ title }) => title !== 'Talvori KQ');
  const heardByAna = async (ms) => {
    const stop = await listen(ana.loudspeaker);
    await sleep(ms);
    const { levels } = await stop();
    return levels.reduce((sum, level) => sum + (level > 0.05), 0) / levels.length;
  };

  await t.test('calls under way at its end', async () => {
    await tries('busy', { person });
    await until('its windows', () => own().length > 3);
    assert.ok((await heardByAna(1000)) > 0.5);
    await ipc(main, 'plugins:disable', 'hostile');
    await until('the end of its windows', () => own().length === 0);
    assert.equal((await mira.ask('voice:get-state')).whisperTarget, null);
    assert.equal((await mira.ask('voice:get-spatial-state')).pluginLocked, false);
    await sleep(500);
    assert.equal(await heardByAna(1000), 0);
    const ports = execFileSync('ss', ['-ltnpH'], { encoding: 'utf8' }).split('\n');
    const open = ports.filter((line) => line.includes(`pid=${mira.program.child.pid},`));
    // The program has a single open port, which the debugger of this test uses. So the plugin has left no port open.
    assert.equal(open.length, 1, open.join('\n'));
    const [{ likeness }] = await say(ana, mira, ['garden']);
    assert.ok(likeness > 0.6, `${likeness}`); // 0 if the plugin's volume for her had stayed
  });

  hum(t, 120, mira.wire);
  await until('the hum', async () => (await heardByAna(300)) > 0.9);
  for (const kinds of [
    ['calls', 'whispers', 'volumes', 'sounds'],
    ['lines', 'links', 'keys', 'storage'],
    ['windows', 'dialogs'],
    ['files'],
  ])
    await t.test(`a flood of ${kinds.join(', ')}`, async () => {
      await ipc(main, 'plugins:enable', 'hostile');
      await tries('flood', { kinds });
      await sleep(500);
      const heard = await heardByAna(3000);
      const before = Date.now();
      await ipc(main, 'plugins:disable', 'hostile');
      // Switching the plugin off may take some seconds, since the plugin's flood of calls slows the computer down.
      assert.ok(Date.now() - before < 9000, `${Date.now() - before} ms`);
      assert.ok(heard > 0.97, `${heard}`);
      await until('the end of its windows', () => own().length === 0);
    });
});
