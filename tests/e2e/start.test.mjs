import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';

test('a page calls the program', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  assert.deepEqual(await ipc(main, 'nobody:knows-this-list'), []);
});
