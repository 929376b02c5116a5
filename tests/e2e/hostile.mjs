// Starts a server that sends whatever a test wants, and a program that is connected to it.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';

export async function startHostile(t) {
  const program = await startProgram(t, english);
  const config = join(program.home, 'server.json');
  writeFileSync(config, JSON.stringify({ password: 'secret' }));
  const server = await startServer(t, config);
  const page = await program.page('main');
  const state = () => ipc(page, 'connection:get-state');
  const connect = (more) =>
    ipc(page, 'connection:connect', {
      address: server.address,
      password: 'secret',
      ...more,
    });
  assert.equal(await connect(), 'connected');

  // Makes the server send this command to everybody, `times` times.
  const say = async (command, times = 1) => {
    const text = `!say ${times} ${Buffer.from(command).toString('base64')}`;
    const refused = await ipc(page, 'chat:send-message', {
      channelId: 'server',
      text,
    });
    assert.equal(refused, null, refused?.error);
  };
  // Waits until the pages have handled everything that the server has sent so far.
  let marks = 0;
  const listened = async () => {
    const mark = `Mark-${++marks}`;
    await say(`notifyserveredited virtualserver_name=${mark}`);
    await until(mark, async () => (await name()) === mark, 60_000);
    await shows(page, 'body', mark);
  };
  const name = async () => (await ipc(page, 'connection:get-server-info')).name;
  // If a server floods the program, the program disconnects and does not reconnect by itself. So this function
  // connects again.
  const comeBack = async () => {
    await until('rest', async () => ['connected', 'error'].includes(await state()), 30_000);
    if ((await state()) === 'error') assert.equal(await connect(), 'connected');
  };
  return { program, server, page, state, connect, say, listened, name, comeBack };
}
