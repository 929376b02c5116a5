import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import { once } from 'node:events';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';

// Everything by which a page could reach the program, or hear of it. Runs in the page that tries.
async function attack() {
  const reached = [];
  const attempt = async (name, way) => {
    try {
      if (await way()) reached.push(name);
    } catch {
      // refused
    }
  };
  await attempt('kq', () => window.kq);
  await attempt('transport', () => window.qt?.webChannelTransport);
  for (const [name, other] of Object.entries({ parent: window.parent, top: window.top, opener: window.opener })) {
    if (!other || other === window) continue;
    await attempt(`${name}.kq`, () => other.kq);
    await attempt(`${name}.qt`, () => other.qt);
    await attempt(`${name}.document`, () => other.document.title);
  }
  await attempt('our files', async () => {
    const request = new XMLHttpRequest();
    request.open('GET', 'kq://app/index.html', false);
    request.send();
    return request.responseText;
  });
  return reached;
}

async function foreignSite(t) {
  const server = createServer((_, answer) =>
    answer.setHeader('Content-Type', 'text/html').end('<title>Elsewhere</title><h1>Elsewhere</h1>'),
  ).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => server.close());
  // A name for it, since pages on this computer itself are never shown.
  return {
    address: `http://elsewhere.example:${server.address().port}/`,
    env: { QTWEBENGINE_CHROMIUM_FLAGS: '--host-resolver-rules="MAP elsewhere.example 127.0.0.1"' },
  };
}

test('a page from elsewhere can neither call the program nor hear its events', async (t) => {
  const site = await foreignSite(t);
  const program = await startProgram(t, { env: site.env });
  const main = await program.page('main');

  await t.test('in a window of its own', async () => {
    await ipc(main, 'app:open-url-preview', { url: site.address });
    const page = await program.pageAt(site.address);
    assert.deepEqual(await page.evaluate(attack), []);
  });

  await t.test('in a frame of our page', async () => {
    await main.setBypassCSP(true);  // which would not even load it
    await main.reload();
    await main.evaluate((address) => {
      const frame = document.createElement('iframe');
      frame.src = address;
      document.body.append(frame);
    }, site.address);
    const frame = await until('the frame', () => main.frames().find((each) => each.url() === site.address));
    assert.deepEqual(await frame.evaluate(attack), []);

    // Nor can it take our page's place.
    await frame.evaluate(() => void (window.top.location = 'http://elsewhere.example/')).catch(() => {});
    assert.equal(await main.evaluate(() => window.kq.label), 'main');
  });
});

test('our own pages run no code from elsewhere', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  const ran = await main.evaluate(async () => {
    const script = document.createElement('script');
    script.textContent = 'window.injected = true';
    document.body.append(script);
    const frame = document.createElement('iframe');
    frame.srcdoc = '<script>parent.injected = true</' + 'script>';
    document.body.append(frame);
    await new Promise((done) => setTimeout(done, 300));
    return Boolean(window.injected);
  });
  assert.equal(ran, false);
});

test('requests of several windows run side by side, and each gets its own answer', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await ipc(main, 'app:open-settings-window');
  await ipc(main, 'app:open-profiles-window');
  const pages = await Promise.all(['main', 'settings', 'profiles'].map((label) => program.page(label)));

  const ask = (page, label) =>
    page.evaluate(async (name) => {
      const slow = window.kq.ipc('voice:get-devices', null);
      const targets = Array.from({ length: 67 }, (_, i) => `${name} ${i}`);
      const answers = await Promise.all(targets.map((target) => window.kq.ipc('voice:start-whisper', target)));
      await slow;
      return answers.filter((answer, i) => answer !== targets[i]);
    }, label);
  assert.deepEqual(await Promise.all(pages.map((page, i) => ask(page, `window ${i}`))), [[], [], []]);
});

test('the main page writes into its pop-out, which stays where it is and cannot call the program', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.evaluate(() => {
    window.popout = window.open('popout.html', 'video', 'width=500,height=300');
  });
  const page = await program.pageAt('kq://app/popout.html');
  await until('the pop-out', () => page.evaluate(() => document.readyState === 'complete'));
  await main.evaluate(() => {
    window.popout.document.title = 'Film night';
    window.popout.document.body.append('Hello');
  });
  assert.deepEqual(
    await page.evaluate(() => [document.body.innerText.trim(), typeof window.kq, typeof window.qt]),
    ['Hello', 'undefined', 'undefined'],
  );

  await page.evaluate(() => void (location = 'kq://app/index.html')).catch(() => {});
  await page.evaluate(() => void (location = 'http://elsewhere.example/')).catch(() => {});
  assert.equal(await page.evaluate(() => location.pathname), '/popout.html');
});
