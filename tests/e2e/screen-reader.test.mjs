// Tests what pages send to screen readers, and what the desktop's speech service reads out.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { openMenu } from './menu.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';

// Starts a desktop with a screen reader. With `isLate`, the reader starts only when the test calls `listen`. `hears`
// waits until the reader gets a text, `isSaid` until the speech service says it.
async function startReader(t, { isLate = false } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const bus = `unix:path=${join(home, 'bus')}`;
  const run = join(home, 'run');
  mkdirSync(run, { mode: 0o700 });
  const env = { ...english.env, DBUS_SESSION_BUS_ADDRESS: bus };
  // The helper programs get these variables, so that they cannot change the user's settings or the real screen. Such
  // changes would affect the next test.
  const own = { ...process.env, ...env, XDG_RUNTIME_DIR: run, GSETTINGS_BACKEND: 'memory', DISPLAY: undefined };
  const start = async (command, ...args) => {
    const child = spawn(command, args, { env: own });
    t.after(() => child.kill());
    const output = { text: '' };
    child.stdout.on('data', (text) => (output.text += text));
    await once(child.stdout, 'data');
    return output;
  };
  await start('dbus-daemon', '--session', '--nofork', '--print-address', `--address=${bus}`);
  let told = { text: '' };
  // Uses Debian's own Python, which has the modules that the script imports.
  const listen = async () => {
    told = await start('/usr/bin/python3', fileURLToPath(new URL('screen-reader.py', import.meta.url)));
  };
  if (!isLate) await listen();

  const said = join(home, 'said');
  writeFileSync(said, '');
  // A fake of the speech command `spd-say`. Like the real command, it takes texts that begin with "!-!" as
  // instructions, and it hangs when the speech service has ended.
  const hangs = join(home, 'hangs');
  const voice = `#!/bin/sh\n[ ! -e ${hangs} ] || exec sleep 60\necho "called with $*" >>${said}\n{ cat; echo; } | grep -v '^!-!' | sed 's/^ //' >>${said}\n`;
  writeFileSync(join(home, 'spd-say'), voice, { mode: 0o755 });
  const has = (text, line) => text.split('\n').includes(line);
  return {
    listen,
    program: { home, env: { ...env, PATH: `${home}:${process.env.PATH}` } },
    hears: (line) => until(`the reader to hear "${line}"`, () => has(told.text, line)),
    // Waits until an announcement is spoken. Newer versions of Qt send announcements to the screen reader. With an
    // older Qt, the program uses the speech service.
    isSaid: (line) =>
      until(`the voice to say "${line}"`, () => has(readFileSync(said, 'utf8'), line) || has(told.text, `say: ${line}`)),
    endService: () => writeFileSync(hangs, ''),
    startService: () => rmSync(hangs),
    heard: () => told.text,
    calls: () => readFileSync(said, 'utf8').match(/^called with .*$/gm) ?? [],
  };
}

test('a screen reader is told of the form, the tree, the chat and the microphone', async (t) => {
  const { program, hears, heard, isSaid, calls, endService, startService } = await startReader(t);
  const server = await startServer(t, '--echo');
  const { page: pageOf, startAgain, child } = await startProgram(t, program);
  const page = await pageOf('main');
  // without the pause, the program would take a repeated key for a held key
  const press = (key) => execFileSync('xdotool', ['sleep', '0.1', 'key', key]);
  // Closes the menu, and waits until an element of the page has the focus again.
  const closeMenu = async () => {
    press('Escape');
    await until('the menu of the desktop to close', () => !openMenu({ child }));
    await page.waitForFunction(
      () => !document.querySelector('[role=menu]') && document.activeElement !== document.body,
    );
  };

  // Older browsers tell the screen reader the name of an empty field too late. With such a browser, the program
  // announces the name itself, through the speech service.
  const isOld = Number(/Chrome\/(\d+)/.exec(await page.evaluate(() => navigator.userAgent))[1]) < 122;
  const namesField = isOld ? isSaid : hears;
  await namesField('Address');
  press('Tab');
  await namesField('Your name');

  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await page.waitForSelector(row('Echo'));
  await isSaid('Microphone open');
  await isSaid('You are now in Lobby.');
  await page.focus('.tree-row.self');
  press('Home');
  await hears('Talvori test server');
  press('Down');
  await hears('Lobby, your channel');
  press('Left');
  await isSaid('Lobby: collapsed');
  press('Right');
  await isSaid('Lobby: expanded');
  press('shift+F10');
  await hears('Whisper to this channel');
  await closeMenu();
  press('F10');
  await hears('Connect…');
  await closeMenu();

  await page.focus('textarea');
  await namesField('Message to Lobby');
  const clientId = await page.$eval(row('Echo'), ({ id }) => id.replace('row-u-', ''));
  await ipc(page, 'chat:send-message', { channelId: `pm-${clientId}`, text: 'hello' });
  await isSaid('Echo has written to you.');
  const order = (text) =>
    ipc(page, 'chat:send-message', {
      channelId: 'server',
      text: `!say 1 ${Buffer.from(text).toString('base64')}`,
    });
  const writes = (id, name) =>
    order(`notifytextmessage targetmode=1 target=1 invokerid=${id} invokername=${name} invokeruid=${id} msg=hey`);
  await writes(99, '!-!STOP\\sall');
  await isSaid('!-!STOP all has written to you.');
  for (const call of calls()) assert.doesNotMatch(call, /written|Echo/, 'other users of the computer can read that');

  // When the user opens a conversation, the speech service reads its new messages. The arrow keys read older ones.
  await until('the second conversation', () => page.$$eval('.chat-tab.private', ({ length }) => length === 2));
  await page.evaluate(() => document.querySelector('.chat-tab:last-child [role=tab]').click());
  await isSaid('!-!STOP all: hey');
  await page.evaluate(() => document.querySelector('.chat-tab.private [role=tab]').click());
  await page.focus('.chat-lines');
  press('Up');
  press('Up');
  await isSaid('Mira: hello');
  assert.doesNotMatch(heard(), /^panel: Echo/m, 'the whole conversation is read first');

  await page.focus('.voice-switch');
  await hears('Mute microphone everywhere');
  press('space');
  await isSaid('Microphone muted');

  await page.focus('.tree-row.self');
  press('End'); // "End" selects the last channel in the tree
  await hears('Quiet corner');
  press('Return');
  await isSaid('You are now in Quiet corner.');

  // When the focus moves to the window for pokes, the screen reader reads the sender and the message of the poke. It
  // reads nothing in that window while another window has the focus.
  const pokes = (id, name, text) => order(`notifyclientpoke invokerid=${id} invokername=${name} msg=${text}`);
  await pokes(96, 'Ana', 'Coming?');
  await isSaid('Ana poked you: Coming?');
  const pokePage = await pageOf('poke-received');
  await until('the window', () => pokePage.evaluate(() => !document.hidden));
  await sleep(1000); // a new window ignores keys in its first second
  press('ctrl+p');
  await hears('Ana poked you: Coming?');
  press('Tab');
  await hears('Reply: Ana');
  press('Escape');
  await until('the window to go', () => pokePage.evaluate(() => document.hidden));
  await pokes(95, 'Ben', '');
  await isSaid('Ben poked you.');
  await shows(pokePage, '.poke li', 'Ben');
  await sleep(1000);
  assert.doesNotMatch(heard(), /^(?!say: ).*: Ben|^Ben/m);
  press('ctrl+p');
  await hears('Ben poked you.');
  press('Escape');
  await until('the place to which he has come back', () => /^Ben poked you\.\n+Quiet corner$/m.test(heard()));

  await ipc(page, 'app:open-dialog-window', { view: 'client-db' });
  const people = await pageOf('dialog-client-db');
  await people.waitForSelector('.table-body [role=row]');
  const getsKeys = (window) => until('the focus', () => window.evaluate(() => document.hasFocus()));
  await getsKeys(people);
  await hears('Search');
  press('Down');
  await until('what the dates mean', () => /^Echo, .*: \d/m.test(heard()));
  press('Escape');

  await ipc(page, 'app:open-settings-window', { page: 'general' });
  const settings = await pageOf('settings');
  await getsKeys(settings);
  await (await settings.waitForSelector('#tab-general')).focus();
  await hears('General');
  press('Tab');
  await hears('English Language');
  assert.doesNotMatch(heard(), /^panel: General/m, 'the whole page is read first');
  await settings.click('#tab-hotkeys');
  press('Tab');
  await hears('Push-to-talk key: No key');
  press('Return');
  await isSaid('Press a key…');
  press('F8');
  await isSaid('F8');
  press('Escape');

  await ipc(page, 'app:open-channel-edit-window', { mode: 'edit', channelId: 'ch-1', name: 'Lobby' });
  await (await pageOf('channel-edit')).waitForSelector('.form-page input:focus');
  press('Tab');
  await hears('Topic');
  assert.doesNotMatch(heard(), /^panel: General/m, 'the whole form is read first');
  press('Escape');

  await ipc(page, 'connection:create-channel-folder', { channelId: '1', name: 'Photos' });
  await ipc(page, 'app:open-channel-files-window', { channelId: '1', channelName: 'Lobby' });
  await until('what kind of row it is', () => /^Photos, Folder, /m.test(heard()));
  press('Escape');

  await startAgain('tkqserver://voice.example?nickname=Mira');
  await hears('Connect to this server?');
  await hears('Name Mira Address voice.example');

  endService();
  await writes(98, 'Ana');
  await sleep(1000);
  startService();
  await writes(97, 'Ben');
  await isSaid('Ben has written to you.');

  await server.stop();
  await server.startAgain();
  await isSaid('Connected');
});

test('notifications of Xfce are read out, too, because an older screen reader does not know them', async (t) => {
  const { program, isSaid } = await startReader(t);
  program.env.XDG_CURRENT_DESKTOP = 'XFCE';
  const page = await (await startProgram(t, program)).page('main');
  if (Number(/Chrome\/(\d+)/.exec(await page.evaluate(() => navigator.userAgent))[1]) >= 122) return;
  await page.waitForSelector('.app-shell');
  await page.evaluate(async () => {
    await Notification.requestPermission();
    new Notification('Ben', { body: 'Ben has written to you.' });
  });
  await isSaid('Ben: Ben has written to you.');
});

test('a screen reader that is started later says that the program must be restarted', async (t) => {
  const { program, listen, isSaid } = await startReader(t, { isLate: true });
  const { page } = await startProgram(t, program);
  await page('main');
  await listen();
  await isSaid('Restart Talvori KQ so that your screen reader can read it to you.');
});
