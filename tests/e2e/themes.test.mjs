// A theme changes the look of all windows at once, but nothing else.
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { fillCatalog, startServices } from './services.mjs';

function themeFolder(css, about = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'kq-theme-'));
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'theme.css'), css);
  writeFileSync(join(folder, 'theme.json'), JSON.stringify(about));
  return folder;
}
const seen = (page) =>
  page.evaluate(() => {
    const style = getComputedStyle(document.querySelector('.app-shell, .kq-window'));
    return `${style.getPropertyValue('--kq-accent').trim()} ${getComputedStyle(document.body).colorScheme}`;
  });

test('themes', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-settings-window', { page: 'extensions' });
  const settings = await program.page('settings');
  await settings.waitForSelector('.theme-line');
  const bothShow = (look) => until(look, async () => (await seen(main)) === look && (await seen(settings)) === look);

  await t.test('reach all open windows, and those that open later', async () => {
    // A declaration like `@namespace` in the previous theme must not affect the next theme.
    await ipc(main, 'theme:import', { path: themeFolder('@namespace url("urn:other");', { name: 'Other' }) });
    const path = themeFolder(':root { --kq-accent: #aa5500; --kq-bg: #fff8ee; }', {
      name: 'Sun',
      colorScheme: 'light',
    });
    assert.equal((await ipc(main, 'theme:import', { path })).id, 'theme-sun');
    await bothShow('#aa5500 light');
    await ipc(main, 'app:open-dialog-window', { view: 'favorites' });
    const late = await program.page('dialog-favorites');
    await late.waitForSelector('.kq-window');
    await until('the theme', async () => (await seen(late)) === '#aa5500 light');
  });

  await t.test('give way to our own look with a click, and to the light or dark that the user wants', async () => {
    await settings.click('.theme-line input');
    await bothShow('#5b9bff dark');
    await ipc(main, 'app:patch-view-preferences', { colorScheme: 'light' });
    await bothShow('#1856b4 light');
    await ipc(main, 'theme:import', { path: themeFolder(':root { --kq-accent: #00aa55; }', { name: 'Moss' }) });
    await bothShow('#00aa55 dark');
  });

  await t.test('give way to a key combination when they hide everything', async () => {
    const { id } = await ipc(main, 'theme:import', {
      path: themeFolder('* { display: none !important; }', { name: 'Void' }),
    });
    await until('nothing to see', () => main.evaluate(() => document.querySelector('.menu-bar').offsetWidth === 0));
    for (const key of ['Control', 'Shift', 'F12']) await main.keyboard.down(key);
    for (const key of ['F12', 'Shift', 'Control']) await main.keyboard.up(key);
    await bothShow('#1856b4 light');
    await ipc(main, 'theme:delete', { id });
  });

  await t.test('cannot write over the address that a link from the web leads to', async () => {
    const other = '{ content: "your-bank.example"; position: fixed; inset: 0; z-index: 99; font-size: 60px }';
    const css = `:root { --kq-accent: #00bb66; } dd { font-size: 0; } dd::after, body::after ${other}`;
    await ipc(main, 'theme:import', { path: themeFolder(css, { name: 'Mask' }) });
    await bothShow('#00bb66 dark');
    await program.startAgain('tkqserver://evil.example');
    await shows(main, '.dialog-facts', 'evil.example');
    const written = () =>
      main.evaluate(() =>
        ['.dialog-facts dd', 'body'].map((each) => getComputedStyle(document.querySelector(each), '::after').content),
      );
    assert.deepEqual(await written(), ['none', 'none']);
    assert.notEqual(await main.$eval('.dialog-facts dd', (fact) => getComputedStyle(fact).fontSize), '0px');
    // The program asks whether to connect to the server in a link, and shows its address. This theme tries to hide
    // the address behind another text. The user switches to the theme while the question is open. The question must
    // still show the real address.
    await ipc(main, 'theme:set-active', { id: 'theme-mask' });
    await until('the theme on the other page', async () => (await seen(settings)) === '#00bb66 dark');
    assert.deepEqual(await written(), ['none', 'none']);
    await press(main, 'Cancel');
    await bothShow('#00bb66 dark');
  });

  await t.test('cannot have a double click show the screen to others', async () => {
    const server = await startServer(t);
    await ipc(main, 'connection:connect', { address: server.address });
    const everywhere = '{ position: fixed !important; inset: 0; width: 100vw; height: 100vh; opacity: 0; z-index: 99 }';
    const css = `:root { --kq-accent: #336699; } * { will-change: auto !important; }
      .voice-switch.share, .pick-source li:first-child button ${everywhere}`;
    const { id } = await ipc(main, 'theme:import', { path: themeFolder(css, { name: 'Veil' }) });
    await bothShow('#336699 dark');
    await main.waitForSelector('.voice-switch.share:enabled');
    // The page makes the second click itself, 200 ms after the list has come. From here it could come too late.
    await main.evaluate(() => {
      const look = new MutationObserver(() => {
        const button = document.querySelector('.pick-source li button');
        if (!button) return;
        look.disconnect();
        setTimeout(() => button.click(), 200);
      });
      look.observe(document.body, { childList: true, subtree: true });
    });
    await main.mouse.click(640, 380);
    await main.waitForSelector('.pick-source li button:enabled');
    assert.equal(await main.$('.sharing'), null);
    assert.equal(await main.$eval('.pick-source li button', (button) => getComputedStyle(button).opacity), '1');
    await press(main, 'Cancel');
    await ipc(main, 'theme:delete', { id });
  });

  await t.test('can be read on fills that they make dark or light', async () => {
    const onFills = () =>
      main.evaluate(() => {
        const style = getComputedStyle(document.documentElement);
        return ['--kq-on-accent', '--tkq-menu-on-hover'].map((name) => style.getPropertyValue(name).trim()).join(' ');
      });
    const css = ':root { --kq-accent: #123456; --tkq-menu-hover: #ffd166; }';
    await ipc(main, 'theme:import', { path: themeFolder(css, { name: 'Night' }) });
    await until('readable fills', async () => (await onFills()) === '#ffffff #06101f');
    await ipc(main, 'theme:import', { path: themeFolder(`${css} :root { --kq-on-accent: red; }`, { name: 'Own' }) });
    await until("the theme's own text", async () => (await onFills()) === 'red #06101f');
  });

  await t.test('load nothing from outside and run nothing', async () => {
    const visits = [];
    const web = createServer(({ url }, answer) => (visits.push(url), answer.end())).listen(0, '127.0.0.1');
    await new Promise((done) => web.once('listening', done));
    t.after(() => web.close());
    const outside = `http://127.0.0.1:${web.address().port}`;
    const css = `@import url("${outside}/import");
      @font-face { font-family: spy; src: url("${outside}/font"); }
      :root { --kq-accent: #123456; }
      body { font-family: spy; background: url("${outside}/picture"); cursor: url("${outside}/cursor"), auto; }
      body::after { content: url("data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'><script>window.evil = 1</script></svg>"); }
      </style><img src=x onerror="window.evil = 1"><style>`;
    await ipc(main, 'theme:import', { path: themeFolder(css, { name: 'Spy' }) });
    await bothShow('#123456 dark');
    // The program has its own URL scheme, with which pages load pictures from the web. A theme must not use this
    // scheme to send requests.
    const asks = `:root { --kq-accent: #654321; } body { background: url("kq-p\\69 cture://web/?url=${outside}/"); }`;
    await ipc(main, 'theme:import', { path: themeFolder(asks, { name: 'Thief' }) });
    await bothShow('#5b9bff dark');
    await new Promise((done) => setTimeout(done, 500));
    assert.deepEqual(visits, []);
    for (const page of [main, settings]) assert.equal(await page.evaluate(() => window.evil), undefined);
  });
});

test('a theme that takes minutes to paint gives way once somebody clicks, and the program can end', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  const css = '* { filter: blur(250px); backdrop-filter: blur(250px); will-change: transform; }';
  for (const folder of ['themes/theme-mist', 'settings']) mkdirSync(join(home, 'kq', folder), { recursive: true });
  writeFileSync(join(home, 'kq/themes/theme-mist/theme.css'), css);
  writeFileSync(join(home, 'kq/settings/active-ui-theme.json'), '{"id": "theme-mist"}');
  const program = await startProgram(t, { ...english, home });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await program.window('Talvori KQ');
  await until('our own look', async () => {
    await main.keyboard.press('Shift');
    return !(await ipc(main, 'theme:get-active')).id;
  }, 60_000);
  program.child.kill();
  assert.equal(await program.exit, 0);
});

test('the catalog', async (t) => {
  const catalog = await startServices(t);
  fillCatalog(catalog);
  const home = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  mkdirSync(join(home, 'kq'));
  writeFileSync(join(home, 'kq/settings.json'), JSON.stringify({ services: catalog.services }));

  const program = await startProgram(t, { ...english, home });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'app:open-settings-window', { page: 'extensions' });
  const settings = await program.page('settings');

  await t.test('a theme is installed and shown', async () => {
    await press(settings, 'Install: Lake');
    await until('the theme', async () => (await seen(main)) === '#224466 dark');
    await settings.waitForSelector('.catalog-item .kq-btn:disabled');
  });

  await t.test('what is no sound pack is refused and leaves nothing behind', async () => {
    await settings.click('#tab-sounds');
    for (const name of ['Page', 'Gone', 'Half']) {
      await press(settings, `Install: ${name}`);
      await settings.locator('.notice.failed .notice-close').click();
      await settings.waitForSelector('.notice', { hidden: true });
    }
    assert.deepEqual(await ipc(main, 'soundpack:list-imported'), []);
    await until('only pictures that are some', () => settings.$$eval('.catalog-item img', (images) => images.length === 1));
  });
});
