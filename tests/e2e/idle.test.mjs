// A quiet channel costs next to nothing: the window stands open all day.
import assert from 'node:assert/strict';
import { readFileSync, readdirSync } from 'node:fs';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, startProgram } from './program.mjs';
import { startServer } from './server.mjs';

test('nothing is drawn while nothing happens', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t);
  const main = await program.page('main');
  await ipc(main, 'connection:connect', { address: server.address });
  await main.waitForSelector('.tree-row.self');
  await program.page('poke-received'); // waits unseen

  const threads = `/proc/${program.child.pid}/task`;
  const drawing = readdirSync(threads).find((thread) =>
    readFileSync(`${threads}/${thread}/comm`, 'utf8').startsWith('VizCompositor'),
  );
  const wakeUps = () => Number(readFileSync(`${threads}/${drawing}/schedstat`, 'utf8').split(' ')[2]);
  await sleep(2000);
  const before = wakeUps();
  await sleep(3000);
  const perSecond = (wakeUps() - before) / 3;
  assert.ok(perSecond < 25, `${perSecond} wake-ups a second`); // 60 when a picture is drawn all the time
});
