// Starts two programs with a user each: one user speaks into a microphone, and the other's loudspeaker plays it.
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';
import { listen, play, plugInLoudspeaker } from './sound.mjs';

// The speaker's microphone is "micwire", the listener's loudspeaker is "elsewhere". `weather` contains options that
// make the test server simulate a bad network.
export async function twoPeople(t, ...weather) {
  plugInLoudspeaker(t, 'elsewhere');
  const server = await startServer(t, ...weather);
  const person = async (nickname) => {
    const page = await (await startProgram(t)).page('main');
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await until('the connection', async () => (await ipc(page, 'connection:get-state')) === 'connected', 40_000);
    return page;
  };
  const speaker = await person('Ada');
  const listener = await person('Bob');
  await ipc(listener, 'voice:set-muted', true);
  await ipc(listener, 'voice:set-output-device', 'ma-elsewhere');
  await sleep(1000);
  return { speaker, listener };
}

export async function converse(sound) {
  const [said, heard] = await Promise.all([listen('micwire'), listen('elsewhere')]);
  await sleep(300);
  await play('micwire', sound);
  await sleep(700);
  return Promise.all([said(), heard()]);
}
