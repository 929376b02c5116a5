// Where links lead: web pages into the one preview window, mail to the system, all else nowhere.
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { hear, ipc, startProgram, until } from './program.mjs';
import { startSite } from './site.mjs';

// The answer may not outlive the page.
const follow = (page, href, target = '') =>
  page.evaluate((link) => Object.assign(document.createElement('a'), link).click(), { href, target }).catch(() => {});
const arrives = (page, address) =>
  until(address, () => page.evaluate((wanted) => location.href === wanted, address).catch(() => false));

// Stands in for the system's opener, and notes what it is given.
function systemOpener(t) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-opener-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const [notes, environment] = [join(folder, 'opened'), join(folder, 'environment')];
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nenv >'${environment}'\necho "$1" >>'${notes}'\n`, { mode: 0o755 });
  return {
    env: { PATH: `${folder}:${process.env.PATH}` },
    opened: () => (existsSync(notes) ? readFileSync(notes, 'utf8').trim().split('\n') : []),
    variable: (name) => new RegExp(`^${name}=(.*)`, 'm').exec(readFileSync(environment, 'utf8'))?.[1] ?? '',
  };
}

test('links', async (t) => {
  const site = await startSite(t);
  const system = systemOpener(t);
  const program = await startProgram(t, { env: { ...site.env, ...system.env } });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const changes = await hear(main, 'app:on-view-preferences-changed');
  const refusals = (count) => until('the refusal', () => program.output.split('] blocked ').length > count);
  let preview;

  await t.test('of our pages open in the preview, one after the other', async () => {
    await follow(main, `${site.address}one`);
    const { id } = await program.window('Page one');
    await follow(main, `${site.address}two`, '_blank');
    assert.equal((await program.window('Page two')).id, id);
    preview = await program.pageAt(`${site.address}two`);
    await arrives(preview, `${site.address}two`);
  });

  await t.test('of the preview stay in it', async () => {
    await follow(preview, `${site.address}three`, '_blank');
    await arrives(preview, `${site.address}three`);
    await program.window('Page three');
    await follow(preview, `${site.address}untitled`);
    await arrives(preview, `${site.address}untitled`);
    await program.window('Browser');
    await until('two windows and no more', () => program.windows().length === 2);
  });

  await t.test('never lead to this computer, not even by a detour', async () => {
    await follow(main, site.local);
    await refusals(1);
    await follow(preview, site.local);
    await refusals(2);
    await follow(preview, `${site.address}local`);
    await refusals(3);
    assert.deepEqual(site.visits.filter((address) => address.startsWith(site.local)), []);
  });

  await t.test('reach the system when they are for mail, and only then', async () => {
    await follow(main, 'ssh://example.org');
    await refusals(4);
    await follow(main, 'mailto:ada@example.org');
    await until('the mail program', () => system.opened().length > 0);
    assert.deepEqual(system.opened(), ['mailto:ada@example.org']);
  });

  await t.test("open their program with the user's settings, not those of our web engine", () => {
    for (const name of ['QTWEBENGINE_CHROMIUM_FLAGS', 'GLIBC_TUNABLES'])
      assert.equal(system.variable(name), site.env[name] ?? process.env[name] ?? '', name);
  });

  await t.test('leave our page where it is, and listening', async () => {
    assert.equal(await main.evaluate(() => location.href), 'kq://app/index.html');
    await ipc(main, 'app:patch-view-preferences', {});
    await until('the event', async () => (await changes()).length > 0);
  });
});
