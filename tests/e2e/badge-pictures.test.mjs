// The program loads the pictures of badges from the forum, a website on the internet.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openForum } from './forum.mjs';
import { testOutside } from './outside.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

testOutside('badges show their pictures, to their owner and to others', fileURLToPath(import.meta.url), async (t, site) => {
  const web = await startServices(t, {}, site);
  const forum = openForum(web);
  const picture = readFileSync(new URL('../../ui/public/brand/logo-128.png', import.meta.url));
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><rect width="8" height="8" fill="teal"/></svg>';
  for (const id of [1, 2]) web.answers[`/uploads/badges/badge-${id}.png`] = (_, response) => response.end(picture);
  web.answers['/uploads/badges/badge-3.svg'] = (_, response) => response.setHeader('Content-Type', 'image/svg+xml').end(drawing);
  forum.pictures[3] = `${web.address}/uploads/badges/badge-3.svg`;
  forum.chosen = [1, 3];

  const server = await startServer(t);
  const start = async (nickname) => {
    const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
    mkdirSync(join(home, 'kq'));
    const services = { forum: web.address, forumKeys: forum.keys };
    writeFileSync(join(home, 'kq', 'settings.json'), JSON.stringify({ services, view: { activityExplained: true } }));
    const program = await startProgram(t, { ...english, home });
    const main = await program.page('main');
    assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname }), 'connected');
    return { program, main };
  };
  const [ann, bob] = await Promise.all(['Ann', 'Bob'].map(start));
  await ipc(ann.main, 'app:open-settings-window', { page: 'account' });
  const page = await ann.program.page('settings');
  await write(page, 'Name on the forum', 'ann');
  await write(page, 'Password', 'pass-word');
  await page.keyboard.press('Enter');
  await shows(page, '.settings-page', 'Log out');

  const areDrawn = (where, selector, count) =>
    until(`${count} pictures`, () =>
      where.evaluate((what, wanted) => {
        const pictures = [...document.querySelectorAll(what)];
        return pictures.length === wanted && pictures.every(({ complete, naturalWidth }) => complete && naturalWidth > 0);
      }, selector, count),
    );
  await areDrawn(page, '.badge-face img, .badge-shelf img', 3);
  await bob.main.locator(row('Ann')).click();
  await areDrawn(bob.main, '.badges img', 2);
});
