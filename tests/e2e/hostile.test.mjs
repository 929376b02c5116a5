// What a server, or somebody in its place, can do to those who visit it.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

test('a hostile server', async (t) => {
  const program = await startProgram(t, english);
  const config = join(program.home, 'server.json');
  writeFileSync(config, JSON.stringify({ password: 'secret' }));
  const server = await startServer(t, config);
  const page = await program.page('main');
  const state = () => ipc(page, 'connection:get-state');
  const connect = (more) => ipc(page, 'connection:connect', { address: server.address, password: 'secret', ...more });
  assert.equal(await connect(), 'connected');

  await t.test("who takes the server's place gets neither the password nor the user, until he agrees", async () => {
    await server.stop();
    await server.startAgain('--key', join(program.home, 'stranger.key'));
    await shows(page, '.dialog', 'has another key');
    assert.equal(await state(), 'error');
    await press(page, 'Do not connect');

    await server.stop();
    await server.startAgain();
    assert.equal(await connect(), 'connected'); // the old one is known still

    await server.stop();
    await server.startAgain('--key', join(program.home, 'stranger.key'));
    await shows(page, '.dialog', 'has another key');
    await press(page, 'Connect all the same');
    await until('the new one', async () => (await state()) === 'connected');
  });
});
