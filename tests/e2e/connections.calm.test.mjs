// A server that does not exist is reported at once, without a timeout.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram } from './program.mjs';

test('a wrong port is reported at once', async (t) => {
  const page = await (await startProgram(t)).page('main');
  const started = Date.now();
  const answer = await ipc(page, 'connection:connect', { address: '127.0.0.1:9' });
  assert.deepEqual(answer, { error: 'Dort läuft kein Server' });
  assert.ok(Date.now() - started < 3000);
});
