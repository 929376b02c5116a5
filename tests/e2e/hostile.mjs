// A server that says whatever a test wants, and somebody who visits it.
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

  // The server says this to everybody, as often as that.
  const say = async (command, times = 1) => {
    const text = `!say ${times} ${Buffer.from(command).toString('base64')}`;
    const refused = await ipc(page, 'chat:send-message', {
      channelId: 'server',
      text,
    });
    assert.equal(refused, null, refused?.error);
  };
  // Waits until the pages' side has come to the end of what was said before.
  let marks = 0;
  const listened = async () => {
    const mark = `Mark-${++marks}`;
    await say(`notifyserveredited virtualserver_name=${mark}`);
    await until(mark, async () => (await name()) === mark, 60_000);
    await shows(page, 'body', mark);
  };
  const name = async () => (await ipc(page, 'connection:get-server-info')).name;
  // A server that floods us is left, and only the user goes there again.
  const comeBack = async () => {
    await until('rest', async () => ['connected', 'error'].includes(await state()), 30_000);
    if ((await state()) === 'error') assert.equal(await connect(), 'connected');
  };
  return { program, server, page, state, connect, say, listened, name, comeBack };
}
