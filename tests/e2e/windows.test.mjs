// Every window opens with something in it, and everybody can use it: no serious finding of axe-core.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { ipc, startProgram } from './program.mjs';
import { startServer } from './server.mjs';

const axe = readFileSync(new URL('../../ui/node_modules/axe-core/axe.min.js', import.meta.url), 'utf8');

const dialog = (view) => [`dialog-${view}`, 'app:open-dialog-window', { view }];
const windows = [
  ['settings', 'app:open-settings-window', { page: 'microphone' }],
  ['profiles', 'app:open-profiles-window'],
  ['profile-create', 'app:open-profile-create-window'],
  ['connect', 'app:open-connect-window'],
  ['channel-edit', 'app:open-channel-edit-window', { mode: 'create' }],
  ['channel-tree', 'app:open-channel-tree-window'],
  ['poke-received', 'app:open-poke-received-window', { invokerId: 2, invokerName: 'Ana', message: 'Hello' }],
  ...['favorites', 'spatial-3d', 'about', 'changelog'].map(dialog),
];

async function findings(page) {
  await page.evaluate(axe);
  const { violations } = await page.evaluate(() => globalThis.axe.run({ resultTypes: ['violations'] }));
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes.map(({ target }) => target.join(' ')).join(', ')}`);
}

test('all windows', async (t) => {
  const server = await startServer(t, '--people', '5');
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await main.waitForSelector('.tree-row.self');

  for (const [label, channel, payload] of [['main'], ...windows]) {
    await t.test(label, async () => {
      if (channel) await ipc(main, channel, payload);
      const page = await program.page(label);
      await page.waitForSelector('.app-shell, .kq-window-body > *');
      for (const scheme of ['dark', 'light']) {
        await page.evaluate((name) => (document.documentElement.dataset.scheme = name), scheme);
        assert.deepEqual(await findings(page), [], scheme);
      }
    });
  }
});
