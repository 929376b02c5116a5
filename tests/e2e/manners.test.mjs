// How the program's windows behave among the windows of other programs.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, shell, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { startSite } from './site.mjs';

const xdotool = (...parts) => execFileSync('xdotool', parts.map(String), { encoding: 'utf8' }).trim();

test('a poke comes to the front, but does not take the focus', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await until('the keyboard', () => main.evaluate(() => document.hasFocus()));
  const keyboard = xdotool('getwindowfocus');
  await ipc(main, 'app:open-poke-received-window', { message: 'Hi' });
  const poke = await program.page('poke-received');
  await until('the poke', () => shell(poke, 'window|is_visible'));
  const id = Number((await program.window('You were poked')).id);
  const stack = () => execFileSync('xprop', ['-root', '_NET_CLIENT_LIST_STACKING'], { encoding: 'utf8' });
  await until('the poke in front', () => Number(stack().split(/[ ,]+/).at(-1)) === id);
  await sleep(500);
  assert.equal(xdotool('getwindowfocus'), keyboard);
});

test('after minimising and restoring the window, typing goes on in the same field', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await write(main, 'Your name', 'Mira');
  await press(main, 'Minimize');
  await until('the small window', () => shell(main, 'window|is_minimized'));
  await sleep(500); // a real user also takes a moment before they restore the window
  // restores the window, like a click in the desktop's task bar
  execFileSync('wmctrl', ['-ia', (await program.window('Talvori KQ')).id]);
  await until('the keyboard', () => main.evaluate(() => document.hasFocus()));
  // The field for the name must have the focus. If the "Minimize" button still had it, the space would press that
  // button again.
  xdotool('type', '--delay', '100', ' of the sea');
  await until('the name', () => main.evaluate(() => document.activeElement.value === 'Mira of the sea'));
});

test('a poke does not come up on a screen that others see', async (t) => {
  const server = await startServer(t, '--video');
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await main.waitForSelector('.tree-row.self');
  await press(main, 'Show your screen or camera');
  await main.locator('.pick-source li button').click();
  await shows(main, '.sharing', 'Viewers: 0');
  const isUp = () => execFileSync('wmctrl', ['-l'], { encoding: 'utf8' }).includes('You were poked');
  const isShown = async () => (await main.$eval('.sharing', ({ innerText }) => innerText)).includes('Entire screen');
  await until('the whole screen', isShown);
  await until('the others who may see it', () => program.output.includes('✓ broadcastvideo screen'));
  await ipc(main, 'app:open-poke-received-window', { invokerName: 'Ana', message: 'The secret' });
  await shows(main, '.notices', 'Ana poked you');
  assert.equal(isUp(), false);
  await press(main, 'Open');
  await until('the window that she has asked for', isUp);
});

test('a share goes on in other channels and behind a hidden window, and the user is told each time', async (t) => {
  const server = await startServer(t, '--video');
  const main = await (await startProgram(t, english)).page('main');
  await ipc(main, 'app:patch-view-preferences', { closing: 'hide' });
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await main.waitForSelector('.tree-row.self');
  await press(main, 'Show your screen or camera');
  await main.locator('.pick-source li button').click();
  await shows(main, '.sharing', 'Viewers: 0');

  await main.waitForSelector('.pick-source', { hidden: true });
  await main.locator(row('Games')).click({ count: 2 });
  await shows(main, '.notices', 'You are now in Games.\nWhat you show is still on');

  await press(main, 'Close');
  await shows(main, '.dialog', 'What you show is still on');
  assert.equal(await main.$('.dialog .check'), null, 'there is no "Always do this"');
  await press(main, 'Stay in the background');
  // The window is minimized and not hidden, since there is no panel with a tray icon.
  await until('the hidden window', () => shell(main, 'window|is_minimized'));
  assert.ok(await main.$('.sharing'), 'they may want to show a game');
});

test('a right-click on text offers what can be done with it', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const { id } = await program.window('Talvori KQ');
  // Adds a field with a word to copy, an empty field to paste it into, and a place without text.
  await main.evaluate(() => {
    document.body.insertAdjacentHTML(
      'beforeend',
      `<div id="place" style="position: fixed; inset: 0; z-index: 99; background: #888">
         <input value="wagon" style="position: absolute; left: 100px; top: 100px; width: 100px; height: 30px" />
         <input style="position: absolute; left: 100px; top: 200px; width: 100px; height: 30px" />
       </div>`,
    );
    document.querySelector('#place input').select();
  });
  const menus = () => {
    try {
      return xdotool('search', '--onlyvisible', '--pid', program.child.pid, '--class', 'talvori').split('\n').length;
    } catch {
      return NaN; // a menu has closed during the search
    }
  };
  const before = menus();
  const open = async (x, y) => {
    xdotool('mousemove', '--window', id, x, y, 'click', 3);
    await until('the menu', () => menus() > before);
  };
  await open(130, 115);
  xdotool('key', '--delay', 100, 'Down', 'Down', 'Return'); // "Copy" is the second entry, after "Cut"
  await until('no menu', () => menus() === before);
  await open(130, 215);
  xdotool('key', '--delay', 100, 'Down', 'Return'); // "Paste" is the only entry that is enabled
  await until('the copy', () => main.$$eval('#place input', ([, second]) => second.value === 'wagon'));
  xdotool('mousemove', '--window', id, 600, 400, 'click', 3);
  await sleep(300);
  assert.equal(menus(), before);
});

test('scrolling while Ctrl is held, as for talking, does not zoom the page', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await main.evaluate(() => {
    const long = `<div id="long" style="position: fixed; inset: 0; z-index: 99; overflow: auto"><p style="height: 9999px"></div>`;
    document.body.insertAdjacentHTML('beforeend', long);
  });
  const scale = () => main.evaluate(() => devicePixelRatio);
  const before = await scale();
  xdotool('mousemove', '--window', (await program.window('Talvori KQ')).id, 300, 300, 'keydown', 'ctrl');
  xdotool('click', '--repeat', 3, '--delay', 100, 5, 'keyup', 'ctrl');
  await until('the scrolling', () => main.$eval('#long', ({ scrollTop }) => scrollTop > 0));
  assert.equal(await scale(), before);
});

test('if each click brings the next button, a double click presses one, and further clicks press more', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await main.evaluate(() => {
    const place = document.createElement('div');
    place.id = 'place';
    place.style = 'position: fixed; left: 300px; top: 300px; z-index: 99';
    place.append(...Array.from({ length: 9 }, () => document.createElement('button')));
    for (const button of place.children) {
      button.style = 'display: block; width: 100px; height: 30px';
      button.onclick = () => button.remove();
    }
    document.body.append(place);
  });
  const left = () => main.$$eval('#place button', ({ length }) => length);
  xdotool('mousemove', '--window', (await program.window('Talvori KQ')).id, 350, 315);
  xdotool('click', '--repeat', 2, '--delay', 100, 1);
  await sleep(1000);
  assert.equal(await left(), 8);
  xdotool('click', '--repeat', 7, '--delay', 300, 1);
  await until('several to go', async () => (await left()) <= 6);
});

test('at twice the scale, windows still fit on the screen', async (t) => {
  const program = await startProgram(t, { env: { ...english.env, QT_SCALE_FACTOR: '2' } });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-settings-window', null);
  await program.window('Settings');
  await ipc(main, 'app:resize-current-window', { width: 1e9, height: 1e9 });
  const [width, height] = xdotool('getdisplaygeometry').split(' ').map(Number);
  await sleep(500);
  for (const window of program.windows())
    assert.ok(window.width <= width && window.height <= height, JSON.stringify(window));
});

test('a page in the preview cannot stop the program, start others or fill the screen', async (t) => {
  const site = await startSite(t);
  const program = await startProgram(t, { env: { ...english.env, ...site.env } });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-url-preview', { url: `${site.address}one` });
  await program.window('elsewhere.example: Page one');
  const page = await program.pageAt(site.address);
  const answers = await page.evaluate(async () => {
    for (let i = 0; i < 100; ++i) alert('Stop!');
    addEventListener('beforeunload', (event) => event.preventDefault());
    return [confirm('Yes?'), prompt('What?'), await document.body.requestFullscreen().then(() => true, () => false)];
  });
  assert.deepEqual(answers, [false, null, false]);
  await ipc(main, 'app:open-url-preview', { url: `${site.address}two` });
  await program.window('elsewhere.example: Page two');
  page.evaluate(() => { for (;;); }).catch(() => {});
  await ipc(main, 'app:open-url-preview', { url: `${site.address}three` });
  await program.window('elsewhere.example: Page three');
});

test('if the desktop cannot minimise windows, the window does not go blank', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const { id } = await program.window('Talvori KQ');
  t.after(() => spawn('openbox', { stdio: 'ignore', detached: true }).unref());
  execFileSync('openbox', ['--exit']);
  await sleep(500);
  xdotool('windowfocus', '--sync', id);
  const isShown = (wanted) =>
    until(`the page shown: ${wanted}`, async () => (await main.evaluate(() => !document.hidden)) === wanted);
  await isShown(true);
  await shell(main, 'window|minimize');
  await isShown(false);
  await isShown(true);
});

test('after a click on a slider, keys that scroll do not move it', async (t) => {
  const main = await (await startProgram(t, english)).page('main');
  await main.waitForSelector('.master-volume');
  await until('the keyboard', () => main.evaluate(() => document.hasFocus()));
  const volume = () => main.$eval('.master-volume input', ({ valueAsNumber }) => valueAsNumber);
  for (const part of ['input', 'span']) {
    await main.click(`.master-volume ${part}`); // a click on the number also gives the slider the focus
    await main.waitForSelector('.master-volume input:focus');
    await main.keyboard.press('ArrowLeft');
    const before = await volume();
    for (const key of ['End', 'PageUp', 'Home', 'PageDown']) await main.keyboard.press(key);
    assert.equal(await volume(), before, part);
  }
  await main.keyboard.press('Tab');
  await main.keyboard.down('Shift');
  await main.keyboard.press('Tab');
  await main.keyboard.up('Shift');
  await main.keyboard.press('End');
  assert.equal(await volume(), 100);
});

test("keys that scroll the microphone's settings do not change them", async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await ipc(main, 'app:open-settings-window', { page: 'audio' });
  const page = await program.page('settings');
  const chosen = () => page.$eval('[name=way]:checked', (each) => each.closest('label').innerText);
  const isScrolled = () => page.$eval('.settings-page', ({ scrollTop }) => scrollTop > 0);
  const top = () => page.$eval('.settings-page', (each) => each.scrollTo(0, 0));
  await page.locator('::-p-text(While you hold a key)').click();
  await sleep(300); // a real user also takes a moment before they press the next key
  await page.keyboard.press('ArrowDown');
  await until('the page further down', isScrolled);
  assert.match(await chosen(), /While you hold a key/);

  const noise = '::-p-aria([name="Suppress noise"][role="slider"])';
  await page.locator(noise).click();
  const value = await page.$eval(noise, (each) => each.value);
  await top();
  await page.keyboard.press('End');
  await until('the end of the page', isScrolled);
  assert.equal(await page.$eval(noise, (each) => each.value), value);
});
