// A web page in the preview cannot block the other windows.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { systemOpener } from './opener.mjs';
import { ipc, startProgram } from './program.mjs';
import { longestWait } from './reading.mjs';
import { startSite } from './site.mjs';

test('links with an endless host keep no window waiting, whatever they are for', async (t) => {
  const site = await startSite(t);
  const program = await startProgram(t, { env: { ...site.env, ...systemOpener(t).env } });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-url-preview', { url: `${site.address}untitled` });
  const preview = await program.pageAt(`${site.address}untitled`);
  const longest = await longestWait(main, async () => {
    await preview.evaluate(() => {
      const endless = `foo://a${'\u0301\u0323'.repeat(20_000)}`;
      const add = (kind, more) => document.body.append(Object.assign(document.createElement(kind), more));
      add('img', { src: endless });
      add('iframe', { src: endless });
      add('iframe', { src: '/endless' });
      open(endless, '', 'noopener'); // without "noopener", the debugger of this test would pause the new page
      Object.assign(document.createElement('a'), { href: endless }).click();
    });
    await sleep(3_000);
  });
  t.diagnostic(`the main window answered after ${longest} ms at the latest`);
  assert.ok(longest < 5_000, `${longest} ms`);
});
