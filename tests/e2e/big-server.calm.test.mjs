// A server with 500 channels and 2,000 people.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

test('a big server is shown at once, and its people move on the page', async (t) => {
  const program = await startProgram(t);
  const config = join(program.home, 'server.json');
  const channels = Array.from({ length: 500 }, (_, i) => ({
    name: `Channel ${i + 1}`,
  }));
  writeFileSync(config, JSON.stringify({ name: 'Big house', maxClients: 5000, channels }));
  const server = await startServer(t, '--people', '2000', config);

  const page = await program.page('main');
  await page.evaluate(() => {
    window.seen = { patches: [] };
    window.kq.on(({ channel, args: [payload] }) => {
      if (channel === 'connection:on-state-changed' && payload.state === 'connected')
        seen.login ??= performance.now();
      if (channel === 'connection:on-tree-patched') seen.patches.push(JSON.stringify(payload).length);
    });
    const look = () => {
      if (document.body.textContent.includes('Bela 41')) seen.people = performance.now();
      else requestAnimationFrame(look);
    };
    look();
  });
  assert.equal(await ipc(page, 'connection:connect', { address: server.address }), 'connected');
  const wait = await until('the people', () =>
    page.evaluate(() => seen.people && seen.login && seen.people - seen.login),
  );
  t.diagnostic(`shown ${Math.round(wait)} ms after the login`);
  assert.ok(wait < 3000); // 3 s at most; usually it takes about 1 s

  // Forget all changes of the channel tree that were recorded until now. On a busy machine, one of them may contain
  // all people on the server. The check below is only about later changes, which must be small.
  await page.evaluate(() => (seen.patches = []));
  const patches = await until(
    'moves',
    () => page.evaluate(() => seen.patches.length > 0 && seen.patches),
    60_000,
  );
  assert.ok(Math.max(...patches) < 10_000, `what has changed, not the whole tree: ${patches} bytes`);

  // Lists show at most a hundred people. The permission editor can also be opened for a person whom no list shows.
  const below = ({ children = [] }) => children.flatMap((child) => [child, ...below(child)]);
  const [tree] = await ipc(page, 'connection:get-tree');
  const last = below(tree)
    .filter(({ id, meta }) => id.startsWith('u-') && !meta.isSelf)
    .sort((a, b) => a.name.localeCompare(b.name))
    .at(-1);
  const clientId = Number(last.id.slice(2));
  await ipc(page, 'app:open-permission-editor-window', {
    tab: 'client',
    clientId,
  });
  const editor = await program.page('permission-editor');
  const heading = await editor.waitForSelector('.permission-head h2');
  assert.equal(await heading.evaluate((each) => each.textContent), last.name);
});
