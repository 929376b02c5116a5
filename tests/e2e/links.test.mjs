// Links open in the user's own browser, mail program or the preview window. The program refuses all other links.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer as createPlainServer } from 'node:http';
import { createServer } from 'node:https';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { systemOpener } from './opener.mjs';
import { certify } from './outside.mjs';
import { hear, ipc, startProgram, until } from './program.mjs';
import { startSite } from './site.mjs';

// Follows a link in the page. The page may close before it can answer.
const follow = (page, href, target = '') =>
  page.evaluate((link) => Object.assign(document.createElement('a'), link).click(), { href, target }).catch(() => {});
const arrives = (page, address) =>
  until(address, () =>
    page.evaluate((wanted) => location.href === wanted && document.readyState !== 'loading', address).catch(() => false),
  );

test('links', async (t) => {
  const site = await startSite(t);
  const system = systemOpener(t);
  const program = await startProgram(t, { env: { ...site.env, ...system.env } });
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const changes = await hear(main, 'app:on-view-preferences-changed');
  const refusals = (count) => until('the refusal', () => program.output.split('] blocked ').length > count);
  let preview;

  await t.test("of our pages open in the user's browser", async () => {
    const links = [`${site.address}one`, `${site.address}two`];
    await follow(main, links[0]);
    await until('the first', () => system.opened().length === 1);
    await follow(main, links[1], '_blank');
    await until('the second', () => system.opened().length === 2);
    assert.deepEqual(system.opened(), links);
  });

  await t.test('open in the preview when the user wants it, one after the other', async () => {
    await ipc(main, 'app:open-url-preview', { url: `${site.address}one` });
    const { id } = await program.window('elsewhere.example: Page one');
    await ipc(main, 'app:open-url-preview', { url: `${site.address}two` });
    assert.equal((await program.window('elsewhere.example: Page two')).id, id);
    preview = await program.pageAt(`${site.address}two`);
    await arrives(preview, `${site.address}two`);
  });

  await t.test('of the preview stay in it', async () => {
    await follow(preview, `${site.address}three`, '_blank');
    await arrives(preview, `${site.address}three`);
    await program.window('elsewhere.example: Page three');
    await follow(preview, `${site.address}untitled`);
    await arrives(preview, `${site.address}untitled`);
    await program.window('elsewhere.example');
    await until('two windows and no more', () => program.windows().length === 2);
  });

  await t.test('of the preview never lead to this computer, not even by a detour', async () => {
    await ipc(main, 'app:open-url-preview', { url: site.local });
    await refusals(1);
    await follow(preview, site.local);
    await refusals(2);
    await follow(preview, `${site.address}local`);
    await refusals(3);
    assert.deepEqual(site.visits.filter((address) => address.startsWith(site.local)), []);
  });

  await t.test('of the preview reach no service of this computer or at home, whatever asks for it', async () => {
    await preview.evaluate(async (port) => {
      const frame = (src) => {
        const made = document.createElement('iframe');
        document.body.append(Object.assign(made, { src }));
        // If the program refuses a frame, the frame never loads, and this promise never resolves. So callers of
        // `frame` must not wait for the promise.
        return new Promise((loaded) => (made.onload = loaded));
      };
      const socket = (address) => new Promise((closed) => (new WebSocket(address).onclose = closed));
      const tries = ['127.0.0.1', '0.0.0.0', 'localhost', 'any.localhost', '192.168.0.1'].flatMap((host) => {
        void frame(`http://${host}:${port}/frame`);
        return [
          fetch(`http://${host}:${port}/request`, { method: 'POST', mode: 'no-cors' }).catch(() => {}),
          socket(`ws://${host}:${port}/socket`),
        ];
      });
      void frame('/local');
      await Promise.all([...tries, socket(`ws://${location.host}/own-socket`)]);
      await frame('/own-frame');
      const form = document.createElement('form');
      document.body.append(Object.assign(form, { method: 'post', action: `http://192.168.0.1:${port}/form` }));
      form.submit();
    }, new URL(site.local).port);
    await until('the refusal', () => preview.evaluate(() => !document.querySelector('form')).catch(() => false));
    assert.ok(site.visits.includes(`${site.address}own-socket`));
    assert.deepEqual(site.visits.filter((address) => !address.startsWith(site.address)), []);

    // The user may open the page of a device in the home network. That page may load frames from the home network.
    await ipc(main, 'app:open-url-preview', { url: `${site.address}untitled` });
    preview = await program.pageAt(`${site.address}untitled`);
    await follow(preview, `${site.home}router`);
    const router = await program.pageAt(`${site.home}router`);
    await arrives(router, `${site.home}router`);
    await router.evaluate(() => void document.body.append(Object.assign(document.createElement('iframe'), { src: '/lamp' })));
    await until('its frame', () => site.visits.includes(`${site.home}lamp`));
    await ipc(main, 'app:open-url-preview', { url: `${site.address}untitled` });
    preview = await program.pageAt(`${site.address}untitled`);
  });

  await t.test('of the preview find what they have stored, however soon it opens again', async () => {
    for (const count of [1, 2, 3]) {
      const stored = await preview.evaluate(() => (localStorage.count = Number(localStorage.count ?? 0) + 1));
      assert.equal(stored, count);
      const closed = new Promise((done) => preview.once('close', done));
      await program.closeWindow('elsewhere.example');
      await closed;
      await ipc(main, 'app:open-url-preview', { url: `${site.address}untitled` });
      preview = await program.pageAt(`${site.address}untitled`);
    }
  });

  await t.test('of the preview lead to sites that cannot fill the disk', async () => {
    const [large, small] = ['IndexedDB/large', 'small'].map((name) => join(program.home, 'kq/url-preview', name));
    mkdirSync(dirname(large), { recursive: true });
    writeFileSync(small, 'x');
    // a sparse file: it has a size of 2 GB, but needs no space on the disk
    execFileSync('truncate', ['--size=2G', large]);
    await until('the end of the preview', () => program.windows().length === 1);
    await ipc(main, 'app:open-url-preview', { url: `${site.address}untitled` });
    preview = await program.pageAt(`${site.address}untitled`);
    assert.deepEqual([large, small].map(existsSync), [false, true]);
    assert.equal(await preview.evaluate(() => localStorage.count), '3');
  });

  await t.test('reach the system when they are for mail, and only then', async () => {
    await follow(main, 'ssh://example.org');
    await refusals(4);
    await follow(main, 'mailto:ada@example.org');
    await until('the mail program', () => system.opened().length > 2);
    assert.equal(system.opened()[2], 'mailto:ada@example.org');
  });

  await t.test('of the preview start no program and open no dialogs by themselves, not even in a frame', async () => {
    await preview.evaluate(() => {
      for (const link of ['ssh://example.org', 'mailto:ada@example.org'])
        document.body.append(Object.assign(document.createElement('iframe'), { src: link }));
      const colour = Object.assign(document.createElement('input'), { type: 'color' });
      document.body.append(colour);
      colour.click();
    });
    await follow(preview, 'mailto:ada@example.org?attach=/etc/passwd');
    await until('the question', () => program.windows().length === 3);
    execFileSync('xdotool', ['key', 'Return']); // simulates a user who is typing when the question appears
    await until('no question', () => program.windows().length === 2);
    assert.equal(system.opened().length, 3);
  });

  await t.test("open their program with the user's settings, not those of our own browser", () => {
    for (const name of ['QTWEBENGINE_CHROMIUM_FLAGS', 'GLIBC_TUNABLES', 'QT_XCB_GL_INTEGRATION'])
      assert.equal(system.variable(name), site.env[name] ?? process.env[name] ?? '', name);
  });

  await t.test('of the preview close it when they leave the program no time', async () => {
    await preview.evaluate(() => {
      setInterval(() => {
        const src = `http://elsewhere.example/${'x'.repeat(1_900_000)}`;
        const frame = Object.assign(document.createElement('iframe'), { src });
        document.body.append(frame);
        frame.remove();
      }, 50);
    });
    await until('the main window alone', () => program.windows().length === 1);
  });

  await t.test('leave our page where it is, and listening', async () => {
    assert.equal(await main.evaluate(() => location.href), 'kq://app/index.html');
    await ipc(main, 'app:patch-view-preferences', {});
    await until('the event', async () => (await changes()).length > 0);
  });
});

test('a page of the preview gets no worker that can do more than itself', async (t) => {
  const { env } = await startSite(t);
  const flags = `${env.QTWEBENGINE_CHROMIUM_FLAGS} --ignore-certificate-errors`;
  const program = await startProgram(t, { env: { QTWEBENGINE_CHROMIUM_FLAGS: flags } });
  certify(program.home, 'elsewhere.example');
  const [key, cert] = ['key', 'certificate'].map((file) => readFileSync(join(program.home, file)));
  const site = createServer({ key, cert }, ({ url }, answer) =>
    answer.setHeader('Content-Type', url === '/' ? 'text/html' : 'text/javascript').end(),
  ).listen(0, '127.0.0.1');
  await once(site, 'listening');
  t.after(() => site.close());
  const address = `https://elsewhere.example:${site.address().port}/`;
  await ipc(await program.page('main'), 'app:open-url-preview', { url: address });
  const preview = await program.pageAt(address);
  const workers = await preview.evaluate(async () => ({
    own: await new Promise((done) => {
      const worker = new Worker(URL.createObjectURL(new Blob(['postMessage("works")'])));
      worker.onmessage = ({ data }) => done(data);
    }),
    shared: typeof SharedWorker,
    service: await navigator.serviceWorker.register('/worker.js').then(
      () => 'works',
      () => 'refused',
    ),
  }));
  assert.deepEqual(workers, { own: 'works', shared: 'undefined', service: 'refused' });
});

test('a page of the preview reaches nothing at home by names or detours, unless it is from there', async (t) => {
  const visits = [];
  const folder = mkdtempSync(join(tmpdir(), 'kq-e2e-'));
  certify(folder, 'name.example');
  const [key, cert] = ['key', 'certificate'].map((file) => readFileSync(join(folder, file)));
  const serve = async (server) => {
    server.on('request', ({ method, url, socket }, answer) => {
      const [, detour] = url.split('?to=');
      if (detour) return answer.writeHead(307, { Location: decodeURIComponent(detour) }).end();
      // The browser asks with OPTIONS whether it may send the real request (a CORS preflight).
      if (method !== 'OPTIONS') visits.push({ port: socket.localPort, url });
      answer.setHeader('Content-Type', 'text/html').end('<link rel="icon" href="data:,">');
    });
    await once(server.listen(0, '127.0.0.1'), 'listening');
    t.after(() => server.close());
    return server.address().port;
  };
  const site = async () => ({ http: await serve(createPlainServer()), https: await serve(createServer({ key, cert })) });
  const [outside, home] = [await site(), await site()];
  const numbers = Object.values(outside).map((port) => `127.0.0.1:${port}=public`);
  const flags = `--host-resolver-rules="MAP *.example 127.0.0.1" --ip-address-space-overrides=${numbers} --ignore-certificate-errors --enable-features=OfTheUser`;
  const program = await startProgram(t, { home: folder, env: { QTWEBENGINE_CHROMIUM_FLAGS: flags } });
  const main = await program.page('main');

  const comesHome = async (scheme, from, expected) => {
    const address = `${scheme}://name.example:${from[scheme]}/`;
    await ipc(main, 'app:open-url-preview', { url: address });
    const page = await program.pageAt(address);
    await arrives(page, address);
    visits.length = 0;
    await page.evaluate(
      async (names) => {
        const add = (kind, more) => document.body.appendChild(Object.assign(document.createElement(kind), more));
        const requests = names.flatMap((name) =>
          ['', '-by-detour'].map((way) => {
            const to = (what) =>
              way ? `${location.origin}/?to=${encodeURIComponent(`${name}/${what}${way}`)}` : `${name}/${what}`;
            add('img', { src: to('picture') });
            add('script', { src: to('script') });
            add('iframe', { src: to('frame') });
            add('iframe', { srcdoc: `<img src="${to('picture-in-frame')}">` });
            const target = add('iframe', { name: `${name}${way}` }).name;
            add('form', { method: 'post', action: to('form'), target }).submit();
            new Worker(URL.createObjectURL(new Blob([`fetch("${to('worker')}", { mode: 'no-cors' })`])));
            return fetch(to('request'), { method: 'POST', mode: 'no-cors' }).catch(() => {});
          }),
        );
        await Promise.all(requests);
      },
      ['name.example', '0.0.0.0'].map((host) => `${scheme}://${host}:${home[scheme]}`),
    );
    const came = () =>
      visits
        .filter(({ port, url }) => port === home[scheme] && url !== '/')
        .map(({ url }) => url.slice(1))
        .sort();
    await until('all visits', () => came().length >= expected.length);
    await sleep(1_000); // a forbidden request would arrive within this time
    assert.deepEqual(came(), expected, scheme);
  };
  const ways = ['form', 'frame', 'picture', 'picture-in-frame', 'request', 'script', 'worker'];
  const all = ways.flatMap((what) => [what, `${what}-by-detour`]).sort();
  for (const scheme of ['http', 'https']) {
    await comesHome(scheme, outside, []);
    await comesHome(scheme, home, all);
  }
});
