// Users who log in to the forum show others their badges and their forum name.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openForum } from './forum.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

async function startWithForum(t, services) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  const view = { eventSounds: false, activityExplained: true };
  writeFileSync(join(home, 'kq', 'settings.json'), JSON.stringify({ services, view }));
  const program = await startProgram(t, { ...english, home });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  // Records all events that pages receive.
  await main.evaluate(() => window.kq.on((event) => ((window.told ??= []).push(JSON.stringify(event)))));
  const openAccount = async () => {
    await ipc(main, 'app:open-settings-window', { page: 'account' });
    return program.page('settings');
  };
  return { program, main, openAccount };
}

async function logIn(page, password) {
  for (const [label, text] of [['Name on the forum', 'ann'], ['Password', password]])
    await page.locator(`::-p-aria([name="${label}"][role="textbox"])`).fill(text);
  await page.keyboard.press('Enter');
}

// Drags a badge onto another one with the real mouse, since the system handles drag and drop, not the page.
async function drag(page, from, to) {
  const xdotool = (...args) => execFileSync('xdotool', args.map(String));
  const places = await page.$$eval('.badge[draggable=true]', async (badges) => {
    const corner = await window.kq.shell('plugin:window|inner_position', {});
    return badges.map((badge) => {
      const box = badge.getBoundingClientRect();
      return [Math.round(corner.x + box.x + 80), Math.round(corner.y + box.y + box.height / 2)];
    });
  });
  const [[x, start], [, end]] = [places[from], places[to]];
  xdotool('mousemove', x, start, 'mousedown', 1);
  for (let step = 1; step <= 10; ++step) {
    xdotool('mousemove', x + (step % 3), Math.round(start + ((end - start) * step) / 10));
    await sleep(50);
  }
  xdotool('mouseup', 1);
}

test('the forum badges are shown on all servers, from login to logout', async (t) => {
  const [first, second] = await Promise.all([startServer(t), startServer(t)]);
  const web = await startServices(t);
  const forum = openForum(web);
  const ann = await startWithForum(t, { forum: web.address, forumKeys: forum.keys });
  const bob = await startWithForum(t, {});
  for (const { address } of [first, second])
    for (const [person, nickname] of [[ann, 'Ann'], [bob, 'Bob']])
      assert.equal(await ipc(person.main, 'connection:connect', { address, nickname, newTab: true }), 'connected');

  // Returns what Bob's program shows about Ann on each server: her forum name and her badges.
  const seen = async () => {
    const { connections } = await ipc(bob.main, 'connection:list');
    const each = connections.map(async ({ id: connectionId }) => {
      const inside = (node) => (node.children ?? []).flatMap((child) => [child, ...inside(child)]);
      const [root] = await ipc(bob.main, 'connection:get-tree', { connectionId });
      const userId = root && inside(root).find(({ name }) => name === 'Ann')?.id;
      const info = userId && (await ipc(bob.main, 'connection:get-user-info', { connectionId, userId }));
      return info && [info.forumAccount, ...info.badges.map(({ name }) => name)].filter(Boolean).join();
    });
    return (await Promise.all(each)).join(' / ');
  };
  const sees = async (wanted) => {
    let last;
    await until(wanted, async () => (last = await seen()) === wanted).catch(() => assert.equal(last, wanted));
  };

  const page = await ann.openAccount();
  await logIn(page, 'wrong-one');
  await shows(page, '.settings-page', 'Wrong name or password');
  await logIn(page, 'pass-word');
  // When the pressed button disappears, the next useful button gets the focus.
  const isOn = (name) =>
    until(`the focus on ${name}`, () => page.evaluate((text) => document.activeElement.closest('button')?.innerText === text || document.activeElement.ariaLabel === text, name));
  await isOn('Log out');
  await sees('Early Supporter / Early Supporter');

  const pressKey = async (name) => {
    await (await page.waitForSelector(`::-p-aria([name="${name}"][role="button"])`)).focus();
    await page.keyboard.press('Enter');
  };
  await pressKey('Gold');
  await isOn('Translator');
  await pressKey('Stop showing: Gold');
  await isOn('Gold');
  await pressKey('Translator');
  await sees('Early Supporter,Translator / Early Supporter,Translator');
  await (await page.waitForSelector('[aria-label="Move up: Translator"]:enabled')).focus();
  await page.keyboard.press('Enter');
  await sees('Translator,Early Supporter / Translator,Early Supporter');

  await drag(page, 1, 0);
  await sees('Early Supporter,Translator / Early Supporter,Translator');

  await write(page, 'Redeem a code', 'MARKUP');
  await page.keyboard.press('Enter');
  await shows(page, '[role=status]', '“<b>Bold</b>, "quoted"” is yours now.');
  await press(page, '<b>Bold</b>, "quoted"');
  const three = 'Early Supporter,Translator,<b>Bold</b> "quoted"';
  await sees(`${three} / ${three}`);

  await second.stop();
  await second.startAgain();
  await sees(`${three} / ${three}`);

  await press(page, 'Log out');
  await sees(' / ');

  const files = readdirSync(join(ann.program.home, 'kq', 'logs')).map((name) => join(ann.program.home, 'kq', 'logs', name));
  const told = await ann.main.evaluate(() => window.told.join('\n'));
  for (const text of [ann.program.output, told, ...files.map((file) => readFileSync(file, 'utf8'))])
    assert.doesNotMatch(text, /the-key|pass-word|wrong-one/);
});

test("a server learns the user's forum account if the user wants it", async (t) => {
  const server = await startServer(t);
  const web = await startServices(t);
  const forum = openForum(web);
  const { program, main, openAccount } = await startWithForum(t, { forum: web.address, forumKeys: forum.keys });
  assert.equal(await main.$('.connect-form [type=checkbox]'), null);
  forum.age = 30; // the signed data are 30 hours old, which is too old, so the program has to renew them
  const page = await openAccount();
  await logIn(page, 'pass-word');
  await shows(page, '.settings-page', 'Log out');
  await program.closeWindow('Settings');
  await main.locator('.connect-form [type=checkbox]').click();
  await write(main, 'Address', server.address);
  await write(main, 'Your name', 'Ann');
  await main.keyboard.press('Enter');
  await main.locator(row('Ann')).click();
  const userId = await main.$eval(row('Ann'), ({ id }) => id.replace('row-', ''));
  assert.equal((await ipc(main, 'connection:get-user-info', { userId })).forumAccount, 'Ann');
  await shows(main, '.info-panel-shell', 'Early Supporter'); // users also see their own badges
  assert.ok(web.asked.some((each) => each.includes('/renew')));
  await ipc(main, 'app:open-connect-window');
  // The checkbox for showing the forum account to others is still checked, because the user has checked it for this
  // server before.
  await (await program.page('connect')).waitForSelector('[title*="badges"] :checked');
});

test('the password goes only to the forum, and no answer of the forum does harm', async (t) => {
  const stranger = createServer((request, response) => response.end('{}')).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  t.after(() => stranger.close());
  let visits = 0;
  stranger.on('request', () => ++visits);
  const web = await startServices(t);
  const { openAccount } = await startWithForum(t, { forum: web.address });
  const page = await openAccount();
  const away = `http://127.0.0.1:${stranger.address().port}/`;
  for (const [answer, words] of [
    [(_, response) => response.writeHead(307, { Location: away }).end(), 'sent an invalid answer'],
    [(_, response) => response.end('<html>Please wait</html>'), 'sent an invalid answer'],
    [(_, response) => response.end('x'.repeat(50 << 20)), 'sent an invalid answer'],
    [(_, response) => response.destroy(), 'cannot be reached'],
    [{ status: 'error', error_message: `<img src=x>${'no '.repeat(100_000)}` }, '<img src=x>no'],
  ]) {
    web.answers['/'] = answer;
    await logIn(page, 'pass-word');
    await until(words, () =>
      page.evaluate((what) => document.querySelector('.failure')?.innerText.includes(what), words),
    );
    assert.ok(await page.evaluate(() => document.querySelector('.settings-page').scrollHeight < 2000));
  }
  assert.equal(visits, 0);
});
