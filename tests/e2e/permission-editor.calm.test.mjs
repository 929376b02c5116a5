// The permission editor stays fast while the user types a search, however many permissions there are.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram } from './program.mjs';
import { english } from './reading.mjs';
import { startServer } from './server.mjs';

test('typing in the search for permissions: less than a frame for each key', async (t) => {
  const server = await startServer(t, '--permissions', '500');
  const program = await startProgram(t, english);
  const main = await program.page('main');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address }), 'connected');
  for (let i = 1; i <= 50; i++) await ipc(main, 'permissions:create-group', { target: 'server', name: `Crew ${i}` });
  await ipc(main, 'app:open-permission-editor-window', {});
  const page = await program.page('permission-editor');
  await page.waitForSelector('.permission');

  const [[, yardstick], ...times] = await page.evaluate(async (selector) => {
    const input = document.querySelector(selector);
    const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
    const best = new Map();
    const keep = (what, begin) => best.set(what, Math.min(best.get(what) ?? Infinity, performance.now() - begin));
    // Other programs use the processor, too, so the fastest of 25 rounds counts.
    for (let round = 0; round < 25; round++) {
      // Measures how long this computer needs to draw 300 simple rows. On a slow computer, the search may take
      // longer, too.
      const list = document.createElement('div');
      const start = performance.now();
      for (let row = 0; row < 300; row++) list.append(Object.assign(document.createElement('div'), { textContent: row }));
      document.body.append(list);
      list.getBoundingClientRect();
      keep('yardstick', start);
      list.remove();
      for (const text of [
        'k',
        'ki',
        'kic',
        'kick',
        'kick s',
        'kick',
        'k',
        '',
        'm',
        'ma',
        'mad',
        'made',
        '',
      ]) {
        const begin = performance.now();
        set.call(input, text);
        input.dispatchEvent(new Event('input', { bubbles: true }));
        await null;
        document.querySelector('.permission-rows').getBoundingClientRect();
        keep(text, begin);
        await new Promise((done) => setTimeout(done, 20));
      }
    }
    return [...best];
  }, '.permission-tools input[type=search]');
  const said = times.map(([text, ms]) => `"${text}" ${ms.toFixed(1)}`).join(', ');
  t.diagnostic(`milliseconds: ${said}; the yardstick ${yardstick.toFixed(1)}`);
  const most = 16 * Math.max(1, yardstick / 6); // the time limit for a search in ms: 16, or more on a slow computer
  for (const [text, ms] of times) assert.ok(ms < most, `"${text}" took ${ms} ms`);
});
