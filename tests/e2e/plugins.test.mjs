// Plugins in the real program. Plugins are scripts of other people, and each script runs in its own hidden page.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, readFileSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { entry, homeWith } from './plugin-home.mjs';
import { processorTime } from './processes.mjs';
import { freePort, ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

const greeter = `
import fs from 'node:fs';
import http from 'node:http';
import path from 'node:path';
let server;
export async function activate(ctx) {
  const starts = ((await ctx.storage.get('starts')) ?? 0) + 1;
  await ctx.storage.set('starts', starts);
  await new Promise((resolve) => (indexedDB.open('notes').onsuccess = resolve));
  server = http.createServer((request, response) => response.end('hello ' + request.url));
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  fs.writeFileSync(path.join(ctx.pluginPath, 'told.json'),
    JSON.stringify({ starts, port: server.address().port, address: location.href }));
  ctx.log.info('greets');
}
export function openUi() {
  for (const length of [100, 9000, 50000, 200000]) {
    const text = ('\\u2028"ä😀\\n' + 'x'.repeat(length));
    fs.writeFileSync('text', text);
    if (fs.readFileSync('text', 'utf8') !== text) throw new Error(length + ' letters do not arrive');
  }
  fs.writeFileSync('opened', 'yes');
}
`;

test('a plugin runs in a page of its own, serves, stores, and leaves nothing behind', async (t) => {
  const home = homeWith({ greeter: { script: greeter } });
  const folder = join(home, 'kq', 'plugins', 'greeter');
  const told = () => JSON.parse(readFileSync(join(folder, 'told.json'), 'utf8'));
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  assert.equal((await entry(main, 'greeter')).running, false);

  const list = await ipc(main, 'plugins:enable', 'greeter');
  assert.equal(list[0]?.running, true, JSON.stringify(list));
  assert.equal(list[0].canOpenUi, true);
  const { port, address } = told();
  assert.equal(await (await fetch(`http://127.0.0.1:${port}/a`)).text(), 'hello /a');
  await until('the log', () => program.output.includes('[plugin:greeter] greets'));
  assert.ok(!program.output.includes(new URL(address).pathname.split('/')[2]), 'its address is secret');
  assert.deepEqual(await ipc(main, 'plugins:open-ui', { id: 'greeter' }), { ok: true });
  assert.ok(existsSync(join(folder, 'opened')));
  assert.ok(!program.windows().some(({ title }) => title.includes('greeter')), 'nobody sees the page');

  // Another browser cannot load the plugin's page, even if it knows the address.
  for (const place of ['index.html', 'runtime.js', 'rpc']) {
    const response = await fetch(new URL(place, address.replace(/[^/]*localhost/, '127.0.0.1')));
    assert.equal(response.status, 404, place);
  }

  const after = await ipc(main, 'plugins:disable', 'greeter');
  assert.equal(after[0].running, false);
  await assert.rejects(fetch(`http://127.0.0.1:${port}/`));
  await assert.rejects(fetch(address));
  await ipc(main, 'plugins:enable', 'greeter');
  assert.equal(told().starts, 2);
  const stores = readdirSync(join(home, 'kq/plugin-pages/greeter~script/IndexedDB'));
  assert.equal(stores.length, 1, `nobody finds the earlier ones again: ${stores}`);
});

test('a plugin that hangs or fails can be removed, and the others go on', async (t) => {
  const home = homeWith({
    greeter: { script: greeter },
    endless: { script: 'export function activate() { for (;;); }' },
    broken: { script: 'export function activate() { throw new Error("not today"); }' },
    unreadable: { script: 'export function activate( {' },
    lonely: { script: '// import "./foe.js";\n/*\nimport "./foe.js"; */ import "./friend.js";' },
    circling: { script: 'export const activate = () => void setTimeout(() => { for (;;); });' },
    waking: {
      script: `import fs from 'node:fs';
        const pause = () => { for (const end = Date.now() + 200; Date.now() < end;); };
        const sleep = () => { while (!fs.existsSync('alarm')) pause(); fs.writeFileSync('awake', ''); };
        export const activate = () => void setTimeout(sleep);
        export const deactivate = () => new Promise((done) => setTimeout(() => done(fs.writeFileSync('saved', '')), 1000));`,
    },
    stumbling: { script: 'export const activate = () => void setTimeout(() => clock.tick());' },
    forbidden: { script: "export const activate = (ctx) => void ctx.voice.playSound('hello');" },
  });
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  await ipc(main, 'plugins:enable', 'circling');
  await ipc(main, 'plugins:enable', 'waking');
  await ipc(main, 'plugins:enable', 'stumbling');
  await ipc(main, 'plugins:enable', 'forbidden');
  assert.match((await ipc(main, 'plugins:enable', 'broken')).error, /not today/);
  await until('the reason', async () => (await entry(main, 'broken')).error?.includes('not today'));
  await until('its place', () => /not today .*plugin\/main.js:1:/.test(program.output));
  assert.match((await ipc(main, 'plugins:enable', 'unreadable')).error, /\(plugin\/main.js:1:/);
  assert.match((await ipc(main, 'plugins:enable', 'lonely')).error, /'plugin\/friend.js', imported by plugin\/main.js/);
  const start = ipc(main, 'plugins:enable', 'endless');
  await until('its page', async () => (await entry(main, 'endless')).running);
  await ipc(main, 'plugins:enable', 'greeter');
  await ipc(main, 'plugins:disable', 'endless');
  assert.ok((await start).error);
  assert.equal((await entry(main, 'greeter')).running, true);

  await until('the reason', async () => (await entry(main, 'circling')).error?.includes('antwortet nicht'));
  assert.match((await entry(main, 'stumbling')).mistake, /clock is not defined \(plugin\/main.js:1:/);
  assert.match((await entry(main, 'forbidden')).mistake, /missing permission: voice.sound \(plugin\/main.js:1:/);

  // A plugin that recovers from a hang gets time to store its data before the program ends it.
  const ofWaking = (name) => existsSync(join(home, 'kq', 'plugins', 'waking', name));
  await until('its hang', async () => (await entry(main, 'waking')).error);
  writeFileSync(join(home, 'kq', 'plugins', 'waking', 'alarm'), '');
  await until('its return', () => ofWaking('awake'));
  assert.ok((await entry(main, 'waking')).error);
  await ipc(main, 'plugins:disable', 'waking');
  assert.ok(ofWaking('saved'));

  // The disk with the settings is missing, so the program cannot store that the plugin is switched off. It must
  // report an error and not success.
  const data = join(home, 'kq');
  renameSync(data, `${data}-unplugged`);
  assert.ok((await ipc(main, 'plugins:disable', 'greeter')).error);
  renameSync(`${data}-unplugged`, data);
  await ipc(main, 'plugins:enable', 'greeter');

  rmSync(join(home, 'kq', 'plugins', 'greeter'), { recursive: true });
  assert.equal((await entry(main, 'greeter')).running, true);
  await ipc(main, 'plugins:disable', 'greeter');
  assert.equal(await entry(main, 'greeter'), undefined);
});

test('an author learns at once what is missing, taken or not allowed', async (t) => {
  const service = createServer((_, response) => response.end('for its own pages')).listen(0, '127.0.0.1');
  await once(service, 'listening');
  t.after(() => service.close());
  const home = homeWith({
    asking: { script: `export const activate = () => void fetch('http://127.0.0.1:${service.address().port}').catch(() => {});` },
    modern: { script: 'import{setTimeout as e}from"node:timers/promises";export const activate=()=>e(1);' },
    packaged: { script: "import { parse } from 'querystring'; export const activate = () => parse('a=1');" },
    waiting: {
      script: `import http from 'http';
        const listen = (port, done) => http.createServer().listen(port, done);
        export const activate = () =>
          new Promise((done) => { const first = listen(0, () => listen(first.address().port, done)); });`,
    },
  });
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  for (const [id, name] of [['modern', 'node:timers/promises'], ['packaged', 'querystring']]) {
    const missing = `Cannot find module '${name}', imported by plugin/main.js`;
    assert.equal((await ipc(main, 'plugins:enable', id)).error, missing);
    await until('its name', () => program.output.includes(`[plugin:${id}] Error: ${missing}`));
  }
  ipc(main, 'plugins:enable', 'waiting').catch(() => {});
  await until('the taken port', async () => (await entry(main, 'waiting')).mistake?.includes('EADDRINUSE'));
  await ipc(main, 'plugins:disable', 'waiting');
  await ipc(main, 'plugins:enable', 'asking');
  await until('the reason', () => /\[plugin:asking\] .*'Access-Control-Allow-Origin'/.test(program.output));
});

test('the user sees what a plugin may do before it starts, and why one does not run', async (t) => {
  const script = `
const deep = () => missing.thing;
export function activate(ctx) { if (ctx.version === '2.0') deep(); }
export function openUi() {}`;
  const home = homeWith({ demo: { script, permissions: ['connection.move'] } });
  const program = await startProgram(t, { home });
  await ipc(await program.page('main'), 'app:open-settings-window', { page: 'plugins' });
  const page = await program.page('settings');
  const shown = () => page.$eval('.plugin', (line) => line.innerText);
  const shows = (text) =>
    until(text, async () => (await shown()).includes(text)).catch(async () => assert.fail(`${await shown()} has no ${text}`));
  const press = (name) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
  const asked = () => page.waitForSelector('.dialog li').then((line) => line.evaluate((item) => item.textContent));

  await press('Ansehen, was es will …');
  assert.equal(await asked(), 'Dich in andere Kanäle bringen');
  assert.equal((await entry(page, 'demo')).enabled, false);
  await press('Einschalten');
  await shows('Läuft');

  // The plugin's author changes its manifest while the plugin is installed.
  const folder = join(home, 'kq', 'plugins', 'demo');
  const manifest = JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'));
  const change = (part) => writeFileSync(join(folder, 'manifest.json'), JSON.stringify(Object.assign(manifest, part)));
  change({ permissions: ['connection.move', 'voice.sound'] });
  await press('Neu starten: demo');
  await shows('wenn du zustimmst');
  change({ version: '2.0' });
  await press('Ansehen, was es will …');
  assert.match(await asked(), /^Klänge/);
  await press('Zustimmen');
  await shows('Läuft nicht: Im Plugin ist ein Fehler.');
  assert.doesNotMatch(await shown(), /missing/);
  await page.click('.plugin summary');
  await shows('missing is not defined (plugin/main.js:2:');
  assert.equal(await page.$('.notice'), null);
  await page.locator('.plugin .switch').click();
  await until('its end', async () => !(await shown()).includes('Läuft'));
});

test('a dialog goes with its plugin and locks nothing else', async (t) => {
  const script = `
import { dialog } from 'electron';
export function activate() {}
export function openUi() {
  dialog.showOpenDialog({ title: 'Pick songs', properties: ['multiSelections'] });
}`;
  const program = await startProgram(t, { home: homeWith({ asker: { script } }) });
  const main = await program.page('main');
  await ipc(main, 'plugins:enable', 'asker');
  await ipc(main, 'plugins:open-ui', 'asker');
  await program.window('Plugin asker: Pick songs');
  await ipc(main, 'plugins:disable', 'asker');
  await until('its end', () => !program.windows().some(({ title }) => title.includes('Pick songs')));
});

const office = `
import { BrowserWindow } from 'electron';
import http from 'node:http';
const pages = {
  '/': '<title>Office</title><input type="file"><a download="scores.txt" href="data:text/plain,42">Export</a>' +
    '<a id="more" target="_blank" href="/more">More</a>',
  '/more': '<title>More</title>',
};
let address;
export async function activate() {
  const server = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end(pages[request.url]);
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  address = 'http://127.0.0.1:' + server.address().port + '/';
}
export const openUi = () => new BrowserWindow({ title: 'Office' }).loadURL(address);
`;

test("pages in a plugin's windows can ask the user, and open and save files", async (t) => {
  const home = homeWith({ office: { script: office } });
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  await ipc(main, 'plugins:enable', 'office');
  await ipc(main, 'plugins:open-ui', 'office');
  const pageAt = (path) =>
    until(path, async () => (await program.browser.pages()).find((each) => new RegExp(`^http://127[^/]*${path}$`).test(each.url())));
  const page = await pageAt('/');
  const keyboard = (...orders) => execFileSync('xdotool', orders);
  const dialogs = () => program.windows().filter(({ title }) => title === 'Plugin office');
  const answer = async (...orders) => {
    const { id, width, height } = await program.window('Plugin office');
    assert.ok(width < 1000 && height < 800, `${width} x ${height}: its buttons are on the screen`);
    assert.equal((await entry(main, 'office')).running, true, 'all else goes on');
    keyboard('windowactivate', '--sync', String(id));
    await sleep(300);
    for (const order of orders) keyboard(...order);
    await until('its end', () => dialogs().length === 0);
  };
  for (const [question, keys, expected] of [
    ["confirm('Sure?')", [['key', 'Return']], true],
    ["confirm('Really?')", [['key', 'Escape']], false],
    ["prompt('<b>Name</b>', 'Mi')", [['key', 'End'], ['type', 'ra'], ['key', 'Return']], 'Mira'],
    ["prompt('And yours?')", [['key', 'Escape']], null],
    ["confirm('Long\\n'.repeat(800))", [['key', 'Return']], true],
    ["prompt('Long'.repeat(1000))", [['key', 'Escape']], null],
  ]) {
    const answered = page.evaluate(question);
    await answer(...keys);
    assert.equal(await answered, expected, question);
  }
  const song = join(home, 'song.txt');
  writeFileSync(song, 'la');
  await page.click('input');
  await answer(['type', song], ['key', 'Return']);
  assert.equal(await page.$eval('input', ({ files }) => files[0].text()), 'la');
  const scores = join(home, 'scores.txt');
  await page.click('a[download]');
  await answer(['key', 'ctrl+a'], ['type', scores], ['key', 'Return']);
  await until('the file', () => existsSync(scores) && readFileSync(scores, 'utf8') === '42');
  await page.click('#more');
  await pageAt('/more');
  await page.evaluate(() => document.documentElement.requestFullscreen());
  const fills = (wanted) =>
    until(`the screen filled: ${wanted}`, () => program.windows().some(({ title, width }) => title === 'Office' && width === 1440) === wanted);
  await fills(true);
  keyboard('windowactivate', '--sync', (await program.window('Office')).id, 'key', 'Escape');
  await fills(false);
  await page.evaluate(() => document.documentElement.requestFullscreen());
  await fills(true);
  page.evaluate(() => setTimeout(() => { for (;;) alert('Stay!'); })).catch(() => {});
  await program.window('Plugin office');
  await fills(false);
  await program.closeWindow('Office');
  await until('its end', () => !program.windows().some(({ title }) => ['Office', 'Plugin office'].includes(title)));

  await ipc(main, 'plugins:disable', 'office');
  await until('its end', () => !program.windows().some(({ title }) => /Office|office/.test(title)));
  assert.equal((await entry(main, 'office')).running, false);
});

const diary = `
import { BrowserWindow } from 'electron';
import http from 'node:http';
const page = '<title>Diary</title><script>localStorage.days = 1 + Number(localStorage.days ?? 0)</script>';
export const activate = () => new Promise((resolve) =>
  http.createServer((_, response) => response.setHeader('content-type', 'text/html').end(page)).listen(PORT, '127.0.0.1', resolve));
export const openUi = () => new BrowserWindow({ title: 'Diary' }).loadURL('http://127.0.0.1:PORT/');
`;

test('what its pages have stored stays from one start to the next, and goes with the plugin', async (t) => {
  const port = await freePort();
  const home = homeWith({ diary: { script: diary.replaceAll('PORT', port) } });
  const copy = join(home, 'diary');
  cpSync(join(home, 'kq', 'plugins', 'diary'), copy, { recursive: true });
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  const days = async () => {
    await ipc(main, 'plugins:enable', 'diary');
    await ipc(main, 'plugins:open-ui', 'diary');
    const count = await (await program.pageAt(`http://127.0.0.1:${port}`)).evaluate(() => Number(localStorage.days));
    await ipc(main, 'plugins:disable', 'diary');
    await until('its end', () => !program.windows().some(({ title }) => title.includes('Diary')));
    return count;
  };
  assert.deepEqual([await days(), await days()], [1, 2]);
  for (let i = 0; i < 2; i++) {
    await ipc(main, 'plugins:uninstall', 'diary');
    await ipc(main, 'plugins:install', copy);
    assert.deepEqual([await days(), await days()], [1, 2]);
  }
  assert.ok(existsSync(join(home, 'kq/plugin-pages/diary/Local Storage')));
});

const hasty = `
import { BrowserWindow } from 'electron';
import http from 'node:http';
export const activate = () => {};
export async function openUi() {
  const server = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end('<script>onhashchange = () => (document.title += location.hash)</script>');
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = 'http://127.0.0.1:' + server.address().port + '/';
  const window = new BrowserWindow({ title: 'Hasty', show: false });
  window.loadURL(address + '#list');
  window.show();
  await window.webContents.executeJavaScript('document.title = "reached"');
  setTimeout(() => window.loadURL(address + '#more'), 1000);
  const silent = new BrowserWindow({ title: 'Nobody answers', show: false });
  silent.on('ready-to-show', () => silent.showInactive());
  silent.loadURL('http://127.0.0.1:1/');
}
`;

test("a plugin's windows obey before their page is loaded, and even if it never loads", async (t) => {
  const program = await startProgram(t, { home: homeWith({ hasty: { script: hasty } }) });
  const main = await program.page('main');
  await ipc(main, 'plugins:enable', 'hasty');
  assert.deepEqual(await ipc(main, 'plugins:open-ui', 'hasty'), { ok: true });
  await program.window('Hasty');
  const page = await program.pageAt('http://127.0.0.1:');
  await until('both', async () => (await page.title()) === 'reached#more');
  await program.window('Nobody answers');
  assert.match((await entry(main, 'hasty')).mistake, /^ERR_CONNECTION_REFUSED .*127.0.0.1:1/);
  await sleep(700);
  const front = execFileSync('xdotool', ['getactivewindow', 'getwindowname'], { encoding: 'utf8' });
  assert.equal(front.trim(), 'Hasty', 'typing goes on');
});

const team = `
import { BrowserWindow, globalShortcut } from 'electron';
import fs from 'node:fs';
import http from 'node:http';
const script = "document.title = 'reached'";
async function show(title, address, options) {
  const window = new BrowserWindow({ title, width: 300, height: 200, ...options });
  window.webContents.on('did-finish-load', () => window.webContents.executeJavaScript(script));
  window.on('closed', () => fs.writeFileSync('closed', title));
  await window.loadURL(address);
}
export async function activate(ctx) {
  const server = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end('<title>served</title>');
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  globalShortcut.register('CommandOrControl+F7', async () => {
    await ctx.connection.setOwnNickname('Mira [red]');
    await ctx.connection.moveSelfToChannel('ch-2');
    fs.writeFileSync('state.txt', JSON.stringify(await ctx.connection.getState()));
    await show('Team red', 'http://localhost:' + server.address().port + '/team', { alwaysOnTop: true });
    await show('Elsewhere', fs.readFileSync('elsewhere', 'utf8'), { resizable: false });
  });
}
`;

test("a plugin's key in any window moves and renames the user and opens windows, which close with the plugin", async (t) => {
  const permissions = ['connection.read', 'connection.move', 'connection.nickname'];
  const home = homeWith({ team: { script: team, permissions } });
  const folder = join(home, 'kq', 'plugins', 'team');
  const server = await startServer(t);
  const program = await startProgram(t, { home });
  const main = await program.page('main');
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });

  // Starts a web server that does not belong to the plugin. Many programs run such servers on the user's computer,
  // and a plugin may show their pages in a window.
  const other = createServer((_, response) => {
    response.setHeader('content-type', 'text/html');
    response.end('<title>other</title>');
  }).listen(0, '127.0.0.1');
  await once(other, 'listening');
  t.after(() => other.close());
  const elsewhere = `http://127.0.0.1:${other.address().port}/`;
  writeFileSync(join(folder, 'elsewhere'), elsewhere);

  assert.equal((await ipc(main, 'plugins:enable', 'team'))[0]?.running, true);
  await until('the key', async () => {
    execFileSync('xdotool', ['key', 'ctrl+F7']);
    await sleep(1000);
    return existsSync(join(folder, 'state.txt'));
  });
  const { nickname, channelId } = JSON.parse(readFileSync(join(folder, 'state.txt'), 'utf8'));
  assert.deepEqual([nickname, channelId], ['Mira [red]', 'ch-2']);

  const shown = await program.window('Team red');
  assert.deepEqual([shown.width, shown.height], [300, 200]);
  const own = await program.pageAt('http://localhost:');
  await until('the script', async () => (await own.title()) === 'reached');
  await program.window('Elsewhere');
  assert.equal(await (await program.pageAt(elsewhere)).title(), 'other');

  // The user's shortcuts work while a plugin's window has the focus, although that window does not handle them.
  await ipc(main, 'voice:configure-hotkey-actions', { actions: [{ id: 'microphone-mute', binding: 'f10' }] });
  execFileSync('wmctrl', ['-ia', shown.id]);
  await until('silence', async () => {
    execFileSync('xdotool', ['key', 'F10']);
    await sleep(300);
    return (await ipc(main, 'voice:get-state')).muted;
  });

  await program.closeWindow('Team red');
  await until('the news', () => existsSync(join(folder, 'closed')));
  await ipc(main, 'plugins:disable', 'team');
  await until('the end of its windows', () => !program.windows().some(({ title }) => title === 'Elsewhere'));
});

test('a key for a window that has long been hidden ends no plugin', async (t) => {
  const program = await startProgram(t, { home: homeWith({ calm: { script: 'export const activate = () => {};' } }) });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  await ipc(main, 'plugins:enable', 'calm');
  // Changes the shortcut in the page's settings, too, and not only in the backend. Otherwise the page could send its
  // old shortcuts to the backend later.
  await ipc(main, 'app:patch-view-preferences', { hotkeys: [{ action: 'microphone-toggle', binding: 'f7' }] });
  await ipc(main, 'voice:configure-hotkey-actions', { actions: [{ id: 'microphone-toggle', binding: 'f7' }] });
  await ipc(main, 'app:hide-main-window');
  await until('the hidden window', () => main.evaluate(() => document.visibilityState === 'hidden'));

  // Simulates some minutes of normal use, in which the program's main thread needs three seconds of processor time.
  // Here many requests make it use that much at once.
  const { pid } = program.child;
  const before = processorTime(`${pid}/task/${pid}`);
  await until('three seconds of work', async () => {
    await main.evaluate(() => Promise.all(Array.from({ length: 500 }, () => window.kq.ipc('connection:get-state', null))));
    return processorTime(`${pid}/task/${pid}`) - before > 3;
  });
  const isMuted = async () => (await ipc(main, 'voice:get-state')).muted;
  const wasMuted = await isMuted();
  execFileSync('xdotool', ['key', 'F7']);
  await until('what the key does', async () => (await isMuted()) !== wasMuted);
  // If a plugin keeps the browser so busy that other pages have to wait, the program stops the plugin. Here the
  // program itself was busy, so the plugin must go on. If the program blamed the plugin, it would stop it during this
  // pause.
  await sleep(1500);
  assert.equal((await entry(main, 'calm')).running, true);
  assert.doesNotMatch(program.output, /held up/);
});
