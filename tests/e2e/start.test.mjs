import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { family, isRunning } from './processes.mjs';
import { buildFolder, hear, ipc, removeFolder, shell, startProgram, until } from './program.mjs';
import { english, press, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';

test('a second start brings the window to the front, hands its link over, and ends', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell'); // waits until the new window has come to the front by itself
  await ipc(main, 'app:hide-main-window');
  await until('the hidden window', () => main.evaluate(() => document.visibilityState === 'hidden'));

  const links = await hear(main, 'app:on-connect-url');
  assert.equal(await program.startAgain('tkqserver://voice.example.org?nickname=Ada&password=secret'), 0);
  await until('the window in front', () => main.evaluate(() => document.visibilityState === 'visible'));
  const link = await until('the link', async () => (await links())[0]);
  assert.deepEqual([link.address, link.nickname, link.password], ['voice.example.org', 'Ada', 'secret']);
});

// Closes the page's window. The page may be gone before it receives the answer.
const close = (page) => shell(page, 'window|close').catch(() => {});

// Starts a program that is connected to a server, so that closing it asks a question.
async function startConnected(t) {
  const server = await startServer(t);
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  return { program, main };
}

test('closing asks while a server is connected', async (t) => {
  const { program, main } = await startConnected(t);
  const questions = await hear(main, 'app:on-quit-confirm');
  await program.pageAt('kq://app/index.html#waiting'); // it is preloaded once the program knows that the main page can ask
  await close(main);
  await until('the question', async () => (await questions()).length === 1);
  await ipc(main, 'app:confirm-quit', { quit: false });
  await close(main);
  await until('the second question', async () => (await questions()).length === 2);
  ipc(main, 'app:confirm-quit', { quit: true }).catch(() => {});
  assert.equal(await program.exit, 0);
});

test('the program can be ended whatever its page does', async (t) => {
  const deaths = (program, count) =>
    until('the end of the page', () => program.output.split('[main] the page has died').length > count);
  const crash = async (main) => void (await main.createCDPSession()).send('Page.crash').catch(() => {});
  const ways = {
    'asked by the page': (main) => ipc(main, 'app:quit').catch(() => {}),
    'its window closed without a server': async (main) => {
      await ipc(main, 'connection:disconnect');
      await close(main);
    },
    // After the first crash the program reloads the page, after the second crash it does not.
    'its window closed after the page crashed': async (main, program) => {
      const loaded = new Promise((done) => main.once('load', done));
      await crash(main);
      await loaded;
      await crash(main);
      await deaths(program, 2);
      // On a busy machine the desktop may think that the page hangs, and ask whether to wait for it. So the test
      // closes all windows, also this question, until the program has ended.
      await until('the end', () => {
        for (const { id } of program.windows()) spawnSync('wmctrl', ['-ic', id]);
        return program.child.exitCode !== null;
      });
    },
    'its window closed while the page hangs': async (main, program) => {
      main.evaluate(() => { console.error('for ever'); for (;;); }).catch(() => {});
      await until('the endless loop', () => program.output.includes('for ever'));
      await program.closeWindow('Talvori KQ');
    },
    'told by the system': (_, program) => program.child.kill('SIGTERM'),
  };
  for (const [way, end] of Object.entries(ways))
    await t.test(way, async (t) => {
      const { program, main } = await startConnected(t);
      const processes = family(program.child.pid);
      await end(main, program);
      await until('its end and that of its helpers', () => !processes.some(isRunning));
      assert.equal(await program.exit, 0, program.output);
    });
});

test('the last window in sight may close while the main window is hidden', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-channel-tree-window');
  await shell(main, 'window|hide');
  await until('the hidden window', async () => !(await shell(main, 'window|is_visible')));
  await shell(main, 'window|close', { label: 'channel-tree' });
  await until('the main window', () => shell(main, 'window|is_visible'));
});

test('the program keeps to its own folders, and the console quiet', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-home-'));
  t.after(() => removeFolder(home));
  mkdirSync(join(home, 'run'), { mode: 0o700 });
  const env = { HOME: home, TMPDIR: home, XDG_RUNTIME_DIR: join(home, 'run') };
  for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'XDG_CACHE_HOME', 'TALVORI_KQ_DATA', 'TALVORI_KQ_LOG'])
    env[name] = undefined;
  const files = () =>
    readdirSync(home, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.path, entry.name).slice(home.length + 1));
  for (let i = 0; i < 2; ++i) {
    const program = await startProgram(t, { env });
    await program.page('main');
    program.child.kill();
    await program.exit;
    // The line "DevTools listening" comes from the debugger that the test needs. Otherwise the program prints
    // nothing.
    assert.equal(program.output.replace(/^DevTools listening.*/gm, '').trim(), '');
  }
  const elsewhere = files().filter((file) => !/^(run|\.cache|\.local\/share\/Talvori KQ)\//.test(file));
  assert.deepEqual(elsewhere.sort(), [
    '.config/mimeapps.list', // registers the program for links that connect to a server
    '.config/pulse/cookie',
    '.local/share/applications/com.talvori.kq.desktop',
    '.local/share/icons/hicolor/128x128/apps/com.talvori.kq.png',
    '.local/share/icons/hicolor/48x48/apps/com.talvori.kq.png',
  ]);
});

test('a start that would lead nowhere says why', { skip: process.getuid() !== 0 }, (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  t.after(() => removeFolder(home));
  symlinkSync('identities.json', join(home, 'identities.json')); // a symlink to itself, which not even root can read
  const start = (more) => {
    const env = { PATH: process.env.PATH, LANG: 'en_GB.UTF-8', TALVORI_KQ_DATA: home, ...more };
    const { status, stderr } = spawnSync(join(buildFolder, 'talvori-kq'), { env, encoding: 'utf8' });
    assert.equal(status, 1);
    return stderr;
  };
  assert.match(start({}), /as an ordinary user/);
  assert.match(start({ QTWEBENGINE_DISABLE_SANDBOX: '1' }), /cannot save anything in .*\/identities.json: /);
});

test('a damaged identity is reported in the window', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-')); // deleted when the program ends
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq', 'identities.json'), '{"activeId": "a", "identi');
  const program = await startProgram(t, { home, env: { LANG: 'en_GB.UTF-8' } });
  const main = await program.page('main');
  await shows(main, '.dialog', 'You have a new identity now');
  await press(main, 'Identities…');
  await program.window('Identities');
});

test('the notice that settings are not saved does not vanish by itself', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const settings = join(program.home, 'kq', 'settings.json');
  rmSync(settings);
  mkdirSync(join(settings, 'in the way'), { recursive: true });
  await ipc(main, 'app:patch-view-preferences', { showToolbar: false });
  await shows(main, '.notices', 'Settings not saved');
  await sleep(9_000); // waits longer than short notices are visible
  await shows(main, '.notices', 'Settings not saved');
});

test('favourites connect at the start, and their questions appear in the window', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-')); // deleted when the program ends
  const data = join(home, 'kq');
  mkdirSync(data);
  const serve = (name, more) => {
    const config = join(data, `${name}.json`);
    writeFileSync(config, JSON.stringify({ name, channels: [{ name: 'Lobby' }], ...more }));
    return startServer(t, config);
  };
  const open = await serve('Harbour', { hostMessage: 'Closed at ten', hostMessageMode: 2 });
  const locked = await serve('Attic', { password: 'secret' });
  const favourites = [open, locked].map(({ address }, id) => ({ id: `${id}`, label: '', address, autoConnect: true }));
  writeFileSync(join(data, 'bookmarks.json'), JSON.stringify([...favourites, { id: '2', address: 'elsewhere' }]));
  writeFileSync(join(data, 'settings.json'), JSON.stringify({ view: { nickname: 'Mira', eventSounds: false } }));

  const program = await startProgram(t, { home, env: { LANG: 'en_GB.UTF-8' } });
  const main = await program.page('main');
  await shows(main, 'body', 'Closed at ten');
  await shows(main, 'body', 'has a password');
  // Several dialogs with questions are open, one above the other. The test always answers the one on top. A dialog
  // ignores clicks in its first second, so the test tries again until no dialog is left.
  await until('no more questions', async () => {
    const question = (await main.$$('.dialog')).at(-1);
    const password = await question?.$('[type=password]');
    if (await password?.evaluate(({ value }) => !value)) await password.type('secret');
    await question?.$eval('.dialog-buttons button:last-child', (button) => button.click());
    return !question;
  });
  await until('both servers', async () => {
    const { connections } = await ipc(main, 'connection:list');
    return connections.length === 2 && connections.every(({ state }) => state === 'connected');
  });
  await shows(main, '.tree-row.self', 'Mira');
});

test('what a page has just stored is there at the next start', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-')); // deleted when the program ends
  for (let i = 0; i < 8; ++i) {
    const program = await startProgram(t, { home });
    const main = await program.page('main');
    assert.equal(await main.evaluate(() => localStorage.getItem('start')), i ? String(i - 1) : null);
    await main.evaluate((value) => localStorage.setItem('start', value), String(i));
    // The page sends its changes of `localStorage` to the browser's main process, which stores them. When another
    // page can read the new value, the main process has received it, and the test can end the program.
    await ipc(main, 'app:prewarm-poke-window');
    const other = await program.page('poke-received');
    await until('the value', () => other.evaluate((value) => localStorage.getItem('start') === value, String(i)));
    program.child.kill();
    assert.equal(await program.exit, 0);
  }
});

test('when the screen goes away first, the program leaves its servers and ends quietly', async (t) => {
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1024x768x24', '-nolisten', 'tcp']);
  t.after(() => screen.kill());
  const [number] = await once(screen.stdout, 'data');
  const server = await startServer(t);
  const join = async (nickname, env) => {
    const program = await startProgram(t, { env: { LANG: 'en_GB.UTF-8', ...env } });
    const main = await program.page('main');
    assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname }), 'connected');
    return { program, main };
  };
  const { program } = await join('Mira', { DISPLAY: `:${String(number).trim()}` });
  const { main } = await join('Ben');
  await main.waitForSelector(row('Mira'));
  await main.locator('::-p-aria([name="Log"][role="tab"])').click();
  screen.kill('SIGKILL');
  // Mira's program has logged out, although it has lost its screen. Without the logout, the server would notice much
  // later that she has left.
  await shows(main, 'body', 'Mira left the server');
  assert.equal(await program.exit, 1); // 1 means that the program has ended by itself and not crashed
});

test('what the user types for another program while this one starts is not sent', async (t) => {
  const server = await startServer(t);
  const letters = spawn('xmessage', ['-title', 'Letters', 'Hello']);
  t.after(() => letters.kill());
  await until('the letters', () => spawnSync('wmctrl', ['-a', 'Letters']).status === 0);

  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-')); // deleted when the program ends
  mkdirSync(join(home, 'kq'));
  const favourite = { id: 'a', label: 'Club', address: server.address, nickname: 'Mira', autoConnect: true };
  writeFileSync(join(home, 'kq', 'bookmarks.json'), JSON.stringify([favourite]));
  let isTyping = true;
  const keys = (...all) => once(spawn('xdotool', ['key', '--delay', '60', ...all]), 'exit');
  const typing = (async () => {
    while (isTyping) await keys(...'secret', 'Return');
  })();
  t.after(() => (isTyping = false));
  const program = await startProgram(t, { home, ...english });
  const main = await program.page('main');
  await shows(main, '.voice-dock', 'Mira · Lobby');
  await sleep(3000); // the user types on, and presses Enter several times
  isTyping = false;
  await typing;
  assert.equal(await main.$eval('.chat-input-row textarea', ({ value }) => value), '');
  assert.equal(await main.$('.message.own'), null);

  // They leave for a moment. When they come back, they mean this window.
  spawnSync('wmctrl', ['-a', 'Letters']);
  await sleep(1500);
  spawnSync('wmctrl', ['-ia', program.windows()[0].id]);
  await until('the focus', () => main.evaluate(() => document.hasFocus()));
  await keys(...'brb', 'Return');
  await shows(main, '.message.own', 'brb');
});
