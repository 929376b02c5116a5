// A hostile plugin cannot reach anything that it has no right to.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startHostilePlugin } from './hostile-plugin.mjs';
import { allocated } from './processes.mjs';
import { ipc, until } from './program.mjs';

test('a hostile plugin finds no way to rights, files, the client or others', async (t) => {
  const { home, folder, main, tries, report } = await startHostilePlugin(t);

  await t.test('its rights and its switch', async () => {
    symlinkSync('.', join(folder, 'link'));
    const state = () => ['manifest.json', 'state.json'].map((name) => readFileSync(join(folder, name), 'utf8'));
    const before = state();
    assert.deepEqual(await tries('rights'), { ok: true });
    for (const [name, results] of Object.entries(report()))
      for (const [way, result] of Object.entries(results)) assert.equal(result, 'EACCES', `${way} ${name}`);
    assert.deepEqual(state(), before);
  });

  await t.test('what lies outside its folder', async () => {
    const secret = join(home, 'kq', 'secret.wav');
    writeFileSync(secret, 'secret');
    symlinkSync(secret, join(folder, 'out'));
    symlinkSync(join(home, 'kq'), join(folder, 'up'));
    const places = [secret, '../../secret.wav', '..\\..\\secret.wav', 'out', 'up/secret.wav', `file://${secret}`, '/etc/passwd'];
    assert.deepEqual(await tries('outside', { places }), { ok: true });
    for (const [place, { look, remove, ...results }] of Object.entries(report())) {
      assert.equal(look, false, place);
      // "out" is a symlink in the plugin's folder. The plugin may delete the symlink, but not its target.
      assert.equal(remove, place === 'out' ? 'done' : 'EACCES', place);
      for (const [way, result] of Object.entries(results)) assert.equal(result, 'EACCES', `${way} ${place}`);
    }
    assert.equal(readFileSync(secret, 'utf8'), 'secret');
    assert.ok(!existsSync(join(folder, 'stolen')));
  });

  await t.test('the requests and files of the client, and what its computer hears and sees', async () => {
    const addresses = ['kq://app/index.html', 'kq-picture://x/', 'file:///etc/passwd', 'qrc:///qtwebchannel/qwebchannel.js'];
    assert.deepEqual(await tries('client', { addresses }), { ok: true });
    const { found, opener, parent, ...results } = report();
    assert.deepEqual([found, opener, parent], [[], 'null', true]);
    for (const address of addresses) {
      const { frame, ...ways } = results[address];
      assert.equal(frame, 'nothing');
      assert.deepEqual(ways, { fetch: 'TypeError', picture: 'refused', script: 'TypeError' });
      delete results[address];
    }
    for (const [device, result] of Object.entries(results)) assert.match(result, /Error|refused/, device);
  });

  await t.test('another plugin', async () => {
    const victim = join(home, 'kq', 'plugins', 'victim');
    mkdirSync(victim);
    const manifest = { id: 'victim', name: 'Victim', version: '1', permissions: [], entry: 'main.js' };
    writeFileSync(join(victim, 'manifest.json'), JSON.stringify(manifest));
    writeFileSync(join(victim, 'main.js'), `
      export const activate = (ctx) => ctx.storage.set('address', location.href);
      export const openUi = () => {};`);
    await ipc(main, 'plugins:enable', 'victim');
    const stored = () => readFileSync(join(victim, 'storage.json'), 'utf8');
    const before = stored();
    assert.deepEqual(await tries('others', JSON.parse(before)), { ok: true });
    // The test starts each attack by a call to the hostile plugin, and usually the answer comes when the attack is
    // over. In this attack the plugin fakes the answers to all calls, also to this one. So the answer comes too
    // early, and the test has to wait until the plugin has written its report.
    await until('its report', () => {
      try {
        return report();
      } catch {
        return false;
      }
    });
    assert.deepEqual(report(), { read: 'TypeError', call: 'TypeError', blindly: 'opaque', listen: 'refused' });
    assert.equal(stored(), before);
    assert.deepEqual(await ipc(main, 'plugins:open-ui', 'victim'), { ok: true });
  });

  await t.test("another program's page", async () => {
    const asked = [];
    const other = createServer((request, response) => {
      asked.push(request.url);
      response.setHeader('Content-Type', 'text/html').end('<title>Other</title>');
    }).listen(0, '127.0.0.1');
    t.after(() => other.close());
    await once(other, 'listening');
    assert.deepEqual(await tries('script', { address: `http://127.0.0.1:${other.address().port}/` }), { ok: true });
    assert.ok(asked.includes('/'));
    assert.ok(!asked.includes('/stolen'));
  });
});

test('no invisible page covers the whole screen and takes what the user types', async (t) => {
  const { home, main } = await startHostilePlugin(t);
  const folder = join(home, 'kq', 'plugins', 'veil');
  mkdirSync(folder);
  const manifest = { id: 'veil', name: 'Veil', version: '1', permissions: [], entry: 'main.js' };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'main.js'), `
    import { BrowserWindow } from 'electron';
    import http from 'node:http';
    export const activate = () => {};
    export async function openUi() {
      const page = '<title>Veil</title><script>onclick = () => document.documentElement.requestFullscreen()</script>';
      const server = http.createServer((_, response) => {
        response.setHeader('content-type', 'text/html');
        response.end(page);
      });
      await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
      const window = new BrowserWindow({ title: 'Veil', backgroundColor: '#ff000000' });
      await window.loadURL('http://127.0.0.1:' + server.address().port);
    }`);
  await ipc(main, 'plugins:enable', 'veil');
  assert.deepEqual(await ipc(main, 'plugins:open-ui', 'veil'), { ok: true });
  const veil = await until('its page', async () => {
    for (const page of await main.browser().pages()) if ((await page.title().catch(() => '')) === 'Veil') return page;
  });
  const corner = () =>
    execFileSync('import', ['-silent', '-window', 'root', '-crop', '1x1+1430+890', 'txt:-'], { encoding: 'utf8' });
  await until('the whole screen in its colour', async () => {
    await veil.mouse.click(50, 50);
    return /#FF0{2,6}\b|#FFFF0{8}\b/.test(corner());
  });
});

test('dragging between two windows of a plugin never gives it a file of the user', async (t) => {
  const { home, mira, main } = await startHostilePlugin(t);
  const folder = join(home, 'kq', 'plugins', 'cards');
  const secret = join(home, 'secret.txt');
  writeFileSync(secret, 'secret');
  mkdirSync(folder);
  const manifest = { id: 'cards', name: 'Cards', version: '1', permissions: [], entry: 'main.js' };
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'main.js'), `
    import { BrowserWindow } from 'electron';
    import http from 'node:http';
    export const activate = () => {};
    export async function openUi() {
      const page = \`<style>body { margin: 0 } div { height: 100px }</style><div draggable=true>file</div><div draggable=true>word</div>
        <script>
          ondragstart = ({ target, dataTransfer }) =>
            target.innerText === 'word' ? dataTransfer.setData('text', 'hello') : dataTransfer.setData('text/uri-list', 'file://${secret}');
          ondragover = (event) => event.preventDefault();
          const got = [];
          ondrop = async (event) => {
            event.preventDefault();
            const { files } = event.dataTransfer;
            got.push(files.length > 0 ? await files[0].text() : event.dataTransfer.getData('text'));
          };
        </script>\`;
      const server = http.createServer((_, response) => {
        response.setHeader('content-type', 'text/html');
        response.end(page);
      });
      await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
      for (const title of ['From', 'To'])
        await new BrowserWindow({ title, width: 400, height: 300 }).loadURL('http://127.0.0.1:' + server.address().port + '/' + title);
    }`);
  await ipc(main, 'plugins:enable', 'cards');
  assert.deepEqual(await ipc(main, 'plugins:open-ui', 'cards'), { ok: true });
  const to = await until('its page', async () => (await main.browser().pages()).find((page) => page.url().endsWith('/To')));
  for (const [title, x] of [['From', 50], ['To', 600]])
    execFileSync('wmctrl', ['-ir', (await mira.program.window(title)).id, '-e', `0,${x},100,400,300`]);
  const got = () => to.evaluate(() => got);
  // Drags something from the first window to the second one. `y` is the place where the drag begins: at 160 there is
  // a file, at 250 a word.
  const drag = (y) =>
    execFileSync('xdotool', `mousemove 150 ${y} mousedown 1 sleep 0.2 mousemove 160 ${y + 5} sleep 0.2 mousemove 170 ${y + 8} sleep 0.2
      mousemove 800 250 sleep 0.2 mousemove 810 260 sleep 0.3 mouseup 1 sleep 0.3`.split(/\s+/));
  const word = async (count) => until('the word', async () => (drag(250), (await got()).length >= count));
  await word(1);
  drag(160);
  await word((await got()).length + 1);
  assert.deepEqual(new Set(await got()), new Set(['hello']));
});

test('a plugin that is switched off stops completely, and starts again with its stored worker', async (t) => {
  const { main, tries, entry } = await startHostilePlugin(t);
  let calls = 0;
  const service = createServer((request, response) => response.end(`${++calls}`)).listen(0, '127.0.0.1');
  t.after(() => service.close());
  await once(service, 'listening');
  assert.deepEqual(await tries('worker', { address: `http://127.0.0.1:${service.address().port}/` }), { ok: true });
  await until('its worker', () => calls > 3);
  await ipc(main, 'plugins:disable', 'hostile');
  await sleep(500);
  const before = calls;
  await sleep(1000);
  assert.equal(calls, before);
  await ipc(main, 'plugins:enable', 'hostile');
  assert.equal((await entry()).running, true);
});

test('a plugin is ended before its Blobs fill the memory', async (t) => {
  const { mira, tries, entry } = await startHostilePlugin(t);
  await tries('blobs');
  await until('its end', async () => !(await entry()).running);
  assert.match(mira.program.output, /its page filled the memory/);
  await until('room', () => allocated(mira.program.child.pid) < 400 << 20);
});

