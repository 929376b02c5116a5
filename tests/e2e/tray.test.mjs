// Tests the program's tray icon, most of the time with a hidden window.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openMenu } from './menu.mjs';
import { buildFolder, ipc, removeFolder, shell, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const input = (...what) => void execFileSync('xdotool', what.map(String));

// Starts a panel at the top left of the screen. It contains only our icon.
function startPanel(t) {
  const panel = spawn('trayer', '--edge top --align left --widthtype request --height 32'.split(' '));
  const end = once(panel, 'exit');
  t.after(() => (panel.kill(), end)); // or the next panel would find this one, and not start
  return panel;
}
const iconIsShown = (program) => until('the icon', () => program.output.includes('notification-area icon active'));

async function startInPanel(t) {
  startPanel(t);
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await iconIsShown(program);
  return { server, program, main };
}

// The tray's menu shows a change of the window or the connection a moment later. The test cannot see when the menu
// has changed, so it waits for a fixed time.
const menuFollows = () => sleep(1500);

// Chooses an entry in the tray's menu with the arrow keys. `isThere` must return whether an entry is enabled, because
// these keys skip disabled entries.
async function choose(program, line, isThere = () => true) {
  const lines = ['show', 'hide', 'connect', 'disconnect', 'microphone', 'speakers', 'quit'].filter(isThere);
  await until('the menu', async () => {
    input('mousemove', 16, 16, 'click', 3);
    await sleep(400);
    return openMenu(program);
  });
  input('key', ...Array(lines.indexOf(line) + 1).fill('Down'), 'Return');
}

test('the tray hides the window, shows it, mutes, and quits', async (t) => {
  const { server, program, main } = await startInPanel(t);
  const isShown = () => shell(main, 'window|is_visible');
  const isMuted = async () => (await ipc(main, 'voice:get-state')).muted;
  assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  await menuFollows();

  const place = () => shell(main, 'window|outer_position');
  // Moves the window, as a user would with the mouse.
  execFileSync('wmctrl', ['-r', 'Talvori KQ', '-e', '0,40,50,-1,-1']);
  await until('the moved window', async () => (await place()).x === 40);
  await choose(program, 'hide');
  await until('the hidden window', async () => !(await isShown()));
  await menuFollows();
  await choose(program, 'microphone', (line) => line !== 'hide');
  await until('the closed microphone', isMuted);
  await menuFollows();
  await choose(program, 'microphone', (line) => line !== 'hide');
  await until('the open microphone', async () => !(await isMuted()));
  input('mousemove', 16, 16, 'click', '--repeat', 2, '--delay', 60, 1);
  await until('the window', isShown);
  await sleep(500);
  assert.equal((await place()).x, 40); // the window appears where it was before it was hidden

  await ipc(main, 'voice:set-muted', true); // muted, because a notice about the open microphone would cover the icon
  await menuFollows();
  // While the user is on a server, "Quit" asks first and offers to stay in the background.
  await choose(program, 'quit');
  await shows(main, '.dialog', 'Quit');
  await press(main, 'Stay in the background');
  await until('the hidden window', async () => !(await isShown()));
  assert.equal((await ipc(main, 'connection:list')).connections?.length, 1);
  await menuFollows();
  await choose(program, 'quit', (line) => line !== 'hide');
  await until('the window with its question', isShown);
  press(main, 'Quit').catch(() => {});
  assert.equal(await program.exit, 0);
});

test('disconnecting from the tray menu asks in the window when something would be lost', async (t) => {
  const { server, program, main } = await startInPanel(t);
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await main.waitForSelector('.tree-row.self');
  const message = 'notifytextmessage targetmode=1 msg=Psst target=1 invokerid=50 invokername=Ana invokeruid=ana=';
  const order = `!say 1 ${Buffer.from(message).toString('base64')}`;
  await ipc(main, 'chat:send-message', { channelId: 'server-root', text: order });
  await main.waitForSelector('.chat-tab.private.unread');
  await ipc(main, 'app:hide-main-window');
  await menuFollows();
  await choose(program, 'disconnect', (line) => line !== 'hide');
  await until('the window', () => shell(main, 'window|is_visible'));
  await shows(main, '.dialog', 'Private messages are not kept. Not read yet: 1.');
  await press(main, 'Cancel');

  await main.click('.chat-tab.private button');
  await menuFollows();
  await choose(program, 'disconnect');
  await until('the end', async () => (await ipc(main, 'connection:list')).connections.length === 0);
});

test('a start at login stays in the tray, also when the panel comes later', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  // Marks the questions of the first start as answered, so that the program does not ask them.
  writeFileSync(join(home, 'kq/settings.json'), '{"view": {"firstStartDone": true}}');
  const earlier = await startProgram(t, { ...english, home });
  await ipc(await earlier.page('main'), 'app:open-settings-window');
  const settings = await earlier.page('settings');
  for (const wish of ['Start when you log in', 'Start in the background'])
    await settings.locator(`::-p-aria([name="${wish}"][role="checkbox"])`).click();
  await settings.waitForSelector('[aria-label="Start in the background"]:checked');
  ipc(settings, 'app:quit').catch(() => {});
  assert.equal(await earlier.exit, 0);

  const program = await startProgram(t, { ...english, home, args: ['--autostart'] });
  const panel = startPanel(t);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await iconIsShown(program);
  await sleep(1000);
  assert.equal(await shell(main, 'window|is_visible'), false);
  assert.deepEqual(program.windows(), []);

  // Without a panel there is no tray icon, so the program must not hide its window completely.
  panel.kill();
  await program.window('Talvori KQ');
  await ipc(main, 'app:hide-main-window');
  await until('the minimised window', () => shell(main, 'window|is_minimized'));
  startPanel(t);
  await sleep(3000);
  await ipc(main, 'app:hide-main-window');
  await until('the hidden window', async () => !(await shell(main, 'window|is_visible')));
});

test('typing in another program loses no letter when the panel ends', async (t) => {
  const panel = startPanel(t);
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await iconIsShown(program);
  await ipc(main, 'app:hide-main-window');
  await until('the hidden window', async () => !(await shell(main, 'window|is_visible')));
  const other = await (await startProgram(t, english)).page('main');
  await other.waitForSelector('.connect-form input:focus');

  execFileSync('xset', ['r', 'off']); // switches key repeat off: on a busy machine a short key press can seem long
  let words = '';
  const write = (more) => {
    input('type', '--delay', 80, more);
    words += more;
  };
  panel.kill();
  await until('the window in the task bar', () => (write('a letter '), program.windows().length > 0));
  write('and its end');
  assert.equal(await other.$eval('.connect-form input', ({ value }) => value), words);
  startPanel(t);
  await until('the window to go with the new icon', () => program.windows().length === 0);
});

// Starts a desktop with its own D-Bus. Its panel is the program notifier_panel.cpp.
async function startDesktop(t, ...args) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const bus = `unix:path=${join(home, 'bus')}`;
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address', `--address=${bus}`]);
  t.after(() => daemon.kill());
  await once(daemon.stdout, 'data');
  const env = { ...english.env, DBUS_SESSION_BUS_ADDRESS: bus };
  const panel = spawn(join(buildFolder, 'notifier-panel'), args, { env: { ...process.env, ...env } });
  t.after(() => panel.kill());
  const lines = createInterface(panel.stdout)[Symbol.asyncIterator]();
  const hears = async () => (await lines.next()).value;
  assert.equal(await hears(), 'ready');
  return { home, env, panel, hears };
}

test('a desktop without a panel tells what happened while the window was out of sight', async (t) => {
  const { home, env, panel, hears } = await startDesktop(t, 'news');
  const main = await (await startProgram(t, { env, home })).page('main');
  await main.waitForSelector('.app-shell');
  const notice = await main.evaluateHandle(async () => {
    await Notification.requestPermission();
    const made = new Notification('Has arrived', { body: 'a <b>.zip' });
    return { hasGone: new Promise((resolve) => (made.onclose = resolve)) };
  });
  assert.equal(await hears(), 'Has arrived: a &lt;b&gt;.zip');

  // After a restart, the desktop's notification service numbers its notices from 1 again. A new notice could then get
  // the number of an old one, and a click on it could open an old conversation. So the program closes its old
  // notices.
  panel.kill();
  await notice.evaluate(({ hasGone }) => hasGone);
});

test('behind our own full screen, notifications are shown unless the user does not want to be disturbed', async (t) => {
  const tools = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  t.after(() => removeFolder(tools));
  // answers with `all` for all programs, and with `own` for ours
  const banners = (all, own) =>
    writeFileSync(join(tools, 'gsettings'), `#!/bin/sh\ncase $2 in *:*/com-talvori-kq/) echo ${own};; *) echo ${all};; esac`, {
      mode: 0o755,
    });
  for (const [name, ways] of Object.entries({ GNOME: [[false, true], [true, false]], KDE: [[]] })) {
    const { home, env, panel, hears } = await startDesktop(t, 'news');
    const own = { XDG_CURRENT_DESKTOP: name, PATH: `${tools}:${process.env.PATH}` };
    const main = await (await startProgram(t, { env: { ...env, ...own }, home })).page('main');
    await main.waitForSelector('.app-shell');
    const notify = (title) =>
      main.evaluate((it) => Notification.requestPermission().then(() => void new Notification(it)), title);
    banners(true, true);
    await notify('one');
    assert.equal(await hears(), 'one: ');
    await main.evaluate(() => document.documentElement.requestFullscreen());
    await until('full screen', () => main.evaluate(() => innerHeight === screen.height));
    await notify('two');
    assert.equal(await hears(), 'urgent two: ');
    assert.equal(await hears(), 'no longer 2'); // the desktop would show it for ever
    panel.stdin.write('quiet\n');
    assert.equal(await hears(), 'done');
    for (const way of ways) {
      banners(...way);
      await notify(`quiet ${way}`);
      assert.equal(await hears(), `quiet ${way}: `);
    }
  }
});

test('a hidden start with an open microphone is announced', async (t) => {
  const { home, env, panel, hears } = await startDesktop(t);
  const server = await startServer(t);
  mkdirSync(join(home, 'kq'));
  const write = (name, value) => writeFileSync(join(home, 'kq', `${name}.json`), JSON.stringify(value));
  write('settings', { view: { firstStartDone: true, eventSounds: false } });
  write('autostart', { startHidden: true });
  write('bookmarks', [{ id: 'a', address: server.address, autoConnect: true }]);
  const main = await (await startProgram(t, { env, home, args: ['--autostart'] })).page('main');
  assert.equal(await hears(), 'icon');
  assert.equal(await hears(), 'Microphone open: Your microphone is open on “Talvori test server”.');
  assert.equal(await shell(main, 'window|is_visible'), false);
  panel.stdin.write('click 1\n');
  await until('the window', () => shell(main, 'window|is_visible'));
});

test('while the window is hidden, each message replaces the last notice of its sender', async (t) => {
  const { home, env, panel, hears } = await startDesktop(t, 'news');
  const server = await startServer(t);
  const main = await (await startProgram(t, { env, home })).page('main');
  const join = async (nickname) => {
    const page = await (await startProgram(t, english)).page('main');
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await page.waitForSelector('.tree-row[aria-label^="Mira"]');
    const row = await page.$eval('.tree-row[aria-label^="Mira"]', ({ id }) => id);
    return (text) => ipc(page, 'chat:send-message', { channelId: `pm-${row.replace('row-u-', '')}`, text });
  };
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await main.waitForSelector('.tree-row.self');
  const [ana, bo] = await Promise.all(['Ana', 'Bo'].map(join));
  const hide = async () => {
    await ipc(main, 'app:hide-main-window');
    await until('the hidden page', () => main.evaluate(() => document.hidden));
  };

  await hide();
  await ana('one');
  assert.equal(await hears(), 'Ana: Ana has written to you.');
  await ana('two');
  assert.deepEqual([await hears(), await hears()].sort(), ['Ana: Ana has written to you.', 'no longer 1']);
  await bo('three');
  assert.equal(await hears(), 'Bo: Bo has written to you.');

  // A click on a notice opens the conversation with that notice's sender, even if another message is newer. All
  // notices are removed, because the user comes to the window.
  panel.stdin.write('click 2\n');
  assert.deepEqual([await hears(), await hears(), await hears()].sort(), ['done', 'no longer 2', 'no longer 3']);
  await until('the window in front', () => main.evaluate(() => !document.hidden && document.hasFocus()));
  await shows(main, '.chat-lines', 'two');
  await hide();
  await ana('four');
  assert.equal(await hears(), 'Ana: Ana has written to you.');
});

test('a panel of the newer kind shows the icon, its menu and what it tells', async (t) => {
  const { home, env, panel, hears } = await startDesktop(t);
  const ask = (order) => (panel.stdin.write(`${order}\n`), hears());

  const server = await startServer(t);
  const program = await startProgram(t, { env, home });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  assert.equal(await hears(), 'icon');
  await ipc(main, 'connection:connect', { address: server.address });
  const says = (words) => until(words, async () => (await ask('tooltip')).includes(words));
  await says('Talvori KQ Connected');
  // While the program connects, it replaces the tray's menu. If the test chooses an entry of the old menu, nothing
  // happens. So the test repeats its choice.
  await until('the closed microphone', async () => {
    await ask('choose Mute microphone');
    await sleep(300);
    return (await ipc(main, 'voice:get-state')).muted;
  });
  await says('Microphone muted');
  assert.equal(await ask('choose Collapse main window'), 'done');
  await until('the hidden window', async () => !(await shell(main, 'window|is_visible')));
  assert.equal(await ask('activate'), 'done');
  await until('the window', () => shell(main, 'window|is_visible'));

  await main.evaluate(() =>
    Notification.requestPermission().then(() => new Notification('Has arrived', { body: 'a <b>.zip' })),
  );
  assert.equal(await hears(), 'Has arrived: a &lt;b&gt;.zip');

  await ipc(main, 'app:hide-main-window');
  await until('the hidden window', async () => !(await shell(main, 'window|is_visible')));
  panel.kill();
  await until('the window that nothing else would bring back', () => shell(main, 'window|is_visible'));
});
