// When the main window's page crashes or hangs, nobody is heard against their will, and the user can go on or quit.
import assert from 'node:assert/strict';
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { family } from './processes.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, shows } from './reading.mjs';
import { startServer } from './server.mjs';

// Answers the desktop's question with keys. The question appears in front of the window, but gets the focus a moment
// later.
async function answer(program, ...keys) {
  const { id } = await until('the question', () => program.windows()[1]);
  execFileSync('xdotool', ['windowactivate', '--sync', id, 'key', '--delay', '100', ...keys]);
}
const crash = async (page) => (await page.createCDPSession()).send('Page.crash');
// After a crash, the program sometimes has to load a page twice.
const comesBack = (page) => shows(page, '.app-shell', '');

// The user goes to another program. The returned function tells which window has the focus.
async function leave(t) {
  const letters = spawn('xmessage', ['-title', 'Letters', 'Hello']);
  t.after(() => letters.kill());
  const focused = () => spawnSync('xdotool', ['getwindowfocus', 'getwindowname'], { encoding: 'utf8' }).stdout.trim();
  await until('the letters', () => spawnSync('wmctrl', ['-a', 'Letters']).status === 0 && focused() === 'Letters');
  return focused;
}

test('pages that crash together both find the program again', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await ipc(main, 'app:prewarm-poke-window');
  const pages = [main, await program.page('poke-received')];
  const loaded = pages.map((page) => new Promise((done) => page.once('load', done)));
  for (const page of pages) crash(page).catch(() => {});
  await Promise.all(loaded);
  const label = (page) => page.evaluate(() => window.kq?.label).catch(() => undefined);
  for (const page of pages) await until('its way to the program', () => label(page));
});

test('a page to which the browser gives no way to the program is loaded until it has one', async (t) => {
  const main = await (await startProgram(t)).page('main');
  await main.waitForSelector('.app-shell');
  await main.evaluateOnNewDocument(() => {
    const loads = Number(sessionStorage.getItem('loads')) + 1;
    sessionStorage.setItem('loads', String(loads));
    if (loads > 3) return;
    delete window.qt;
    Object.defineProperty(window, 'qt', { get() {}, set() {} });
    for (const end = Date.now() + 700; Date.now() < end; ); // this happens on a busy machine
  });
  const focused = await leave(t);
  crash(main).catch(() => {});
  await until('the last page', () => main.evaluate(() => sessionStorage.getItem('loads') === '4').catch(() => false));
  await comesBack(main);
  assert.equal(focused(), 'Letters');
});

test('a reloaded page does not take the focus from another program', async (t) => {
  const main = await (await startProgram(t)).page('main');
  await main.waitForSelector('.app-shell');
  const focused = await leave(t);
  const loaded = new Promise((done) => main.once('load', done));
  crash(main).catch(() => {});
  await loaded;
  await comesBack(main);
  assert.equal(focused(), 'Letters');
});

test('without its page the microphone closes, and the desktop asks', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  await ipc(main, 'voice:set-muted', false);
  await ipc(main, 'chat:send-message', { channelId: 'ch-1', text: 'Is anybody here?' });

  // If the page is empty, its own script reloads it once. The test switches that off, because here the program must
  // reload the page.
  await main.evaluate(() => sessionStorage.setItem('talvori.window.mountReloaded', '1'));
  const clear = () => main.evaluate(() => document.getElementById('root').replaceChildren());

  // The first time, the program reloads the page without a question.
  const loaded = new Promise((done) => main.once('load', done));
  await clear();
  await loaded;
  await shows(main, '.chat-area', 'Is anybody here?');
  // On a busy machine the page may have loaded so slowly that the program has closed the microphone. So the test
  // opens it again.
  await ipc(main, 'voice:set-muted', false);

  await clear();
  await answer(program, 'Return'); // chooses "Load again"
  await main.waitForSelector('.app-shell');
  assert.equal((await ipc(main, 'voice:get-state')).muted, true);
});

test('the mute key also works while the page is reloaded', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'voice:configure-hotkey-actions', { actions: [{ id: 'microphone-toggle', binding: 'f7' }] });
  await ipc(main, 'voice:set-muted', false);
  const loaded = new Promise((done) => main.once('load', done));
  crash(main).catch(() => {});
  await until('its death', () => program.output.includes('the page has died in window main'));
  execFileSync('xdotool', ['key', 'F7']);
  await loaded;
  await comesBack(main);
  assert.equal((await ipc(main, 'voice:get-state')).muted, true);
});

test('a page that hangs is reloaded, and the desktop asks if it hangs again', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const hang = () => void main.evaluate(() => { for (;;); }).catch(() => {});
  const loaded = new Promise((done) => main.once('load', done));
  hang();
  await loaded;
  await comesBack(main);
  hang();
  await answer(program, 'Tab', 'Return'); // chooses "Quit"
  assert.equal(await program.exit, 0);
});

test('the desktop takes its question back once the page responds', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const loaded = new Promise((done) => main.once('load', done));
  crash(main).catch(() => {});
  await loaded;
  await comesBack(main);
  // The page was reloaded only a moment ago, and now it hangs. So this time the program asks the user before it
  // reloads the page again.
  main.evaluate(() => { for (const end = Date.now() + 40_000; Date.now() < end; ); }).catch(() => {});
  await until('the question', () => program.windows().length === 2);
  await until('its end', () => program.windows().length === 1);
  await shows(main, '.notices', 'your microphone is muted');
});

test('if no page can be started any more, the desktop asks until the user quits', async (t) => {
  const program = await startProgram(t, english);
  await (await program.page('main')).waitForSelector('.app-shell');
  for (const helper of family(program.child.pid).slice(1)) process.kill(helper, 'SIGKILL');
  await answer(program, 'Return'); // chooses "Load again"
  await until('its end', () => program.windows().length === 1);
  await answer(program, 'Tab', 'Return'); // chooses "Quit"
  assert.equal(await program.exit, 0);
});

test('a window whose page crashed twice reloads it when needed, and shows what was asked for last', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const open = (page) => ipc(main, 'app:open-settings-window', { page });
  const click = async () =>
    execFileSync('xdotool', ['mousemove', '--window', (await program.window('Settings')).id, '300', '300', 'click', '1']);
  await open();
  for (const [deaths, want] of [[1], [2, () => open('hotkeys')], [3, click]]) {
    const settings = await program.page('settings');
    await settings.waitForSelector('.kq-window');
    crash(settings).catch(() => {});
    await until('its end', () => program.output.split('the page has died in window settings').length > deaths);
    await want?.();
  }
  const settings = await program.page('settings');
  await settings.waitForSelector('.kq-window');
  assert.equal(await settings.evaluate(() => location.hash), '#settings?page=hotkeys');
});

test('a poke is shown also after the page for it died twice', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const poke = (message) => ipc(main, 'app:open-poke-received-window', { message });
  await poke('One');
  for (const deaths of [1, 2]) {
    const page = await program.page('poke-received');
    await page.waitForSelector('.kq-window');
    crash(page).catch(() => {});
    await until('its end', () => program.output.split('the page has died in window poke-received').length > deaths);
  }
  await poke('Two');
  await shows(await program.page('poke-received'), '.kq-window', 'Two');
});

test('a window whose page hangs or has crashed can close despite unsaved changes, and so can the program', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const write = async () => {
    await ipc(main, 'app:open-profile-create-window');
    const form = await program.page('profile-create');
    await form.locator('input').fill('Mira');
    return form;
  };
  const ends = {
    hangs: (form) => form.evaluate(() => void setTimeout(() => { for (;;); })),
    async dies(form) {
      crash(form).catch(() => {});
      await until('its death', () => program.output.includes('the page has died in window profile-create'));
    },
  };
  for (const [how, end] of Object.entries(ends)) {
    await end(await write());
    await program.closeWindow('New identity');
    await until(`the end of a window whose page ${how}`, () => program.windows().length === 1);
  }
  await write();
  await program.closeWindow('Talvori KQ');
  await shows(main, '.dialog', 'New identity');
  program.child.kill('SIGTERM');
  assert.equal(await Promise.race([program.exit, sleep(60_000)]), 0);
});
