// If a plugin no longer answers, the program soon gives up waiting for it.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { entry, homeWith } from './plugin-home.mjs';
import { ipc, startProgram, until } from './program.mjs';

test('a plugin that hangs is ended soon', async (t) => {
  const home = homeWith({
    endless: { script: 'export function activate() { for (;;); }' },
    circling: { script: 'export const activate = () => void setTimeout(() => { for (;;); });' },
  });
  const main = await (await startProgram(t, { home })).page('main');
  const timeOf = async (end, id) => {
    const start = Date.now();
    await ipc(main, `plugins:${end}`, id);
    return Date.now() - start;
  };
  await ipc(main, 'plugins:enable', 'circling');
  const start = ipc(main, 'plugins:enable', 'endless');
  await until('its page', async () => (await entry(main, 'endless')).running);
  await sleep(1000);
  assert.ok((await timeOf('disable', 'endless')) < 6000);
  assert.ok((await start).error);
  await until('the reason', async () => (await entry(main, 'circling')).error?.includes('antwortet nicht'));
  assert.ok((await timeOf('uninstall', 'circling')) < 2000, 'nobody waits for its answer once more');
});
