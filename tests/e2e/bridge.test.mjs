import assert from 'node:assert/strict';
import { test } from 'node:test';
import { systemOpener } from './opener.mjs';
import { hear, ipc, shell, startProgram, until } from './program.mjs';
import { startSite } from './site.mjs';

// Tries all ways in which a page could call the program or read its data. Runs in the page itself; returns the ways
// that worked.
async function attack() {
  const reached = [];
  const attempt = async (name, way) => {
    try {
      if (await way()) reached.push(name);
    } catch {
      // An exception means that the program has refused the call.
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

test('a page from elsewhere can neither call the program nor hear its events', async (t) => {
  const site = await startSite(t);
  const program = await startProgram(t, { env: { ...site.env, ...systemOpener(t).env } });
  const main = await program.page('main');

  await t.test('in a window of its own', async () => {
    await ipc(main, 'app:open-url-preview', { url: site.address });
    const page = await program.pageAt(site.address);
    assert.deepEqual(await page.evaluate(attack), []);
  });

  await t.test('in a frame of our page', async () => {
    await main.setBypassCSP(true); // ignores our page's content security policy, which would block the frame
    await main.reload();
    await main.evaluate((address) => {
      const frame = document.createElement('iframe');
      frame.src = address;
      document.body.append(frame);
    }, site.address);
    const frame = await until('the frame', () => main.frames().find((each) => each.url() === site.address));
    assert.deepEqual(await frame.evaluate(attack), []);

    // The foreign page in the frame must not be able to replace our page by another one.
    await frame.evaluate(() => void (window.top.location = 'http://elsewhere.example/')).catch(() => {});
    assert.equal(await main.evaluate(() => window.kq.label), 'main');
  });
});

// The pages of a plugin come from a local server. Pages of other programs may have a custom URL scheme. The test
// tries an address of each kind.
test("a plugin's page gets no window that can call the program, and could not call it from one", async (t) => {
  const site = await startSite(t);
  const system = systemOpener(t);
  const program = await startProgram(t, system);
  const main = await program.page('main');
  const addresses = ['other://demo/host.html', site.local];

  await t.test('no page can open a window for it', async () => {
    for (const label of ['plugin-host-1', 'plugin-ui-1', 'url-preview', 'mine'])
      for (const command of ['window|create', 'webview|create_webview_window'])
        for (const url of addresses)
          assert.ok((await shell(main, command, { options: { label, url } }))?.error, `${command} ${label}`);
  });

  await ipc(main, 'app:open-settings-window');
  const page = await program.page('settings');
  await page.waitForSelector('.kq-window');

  await t.test('it cannot take the place of one of our pages', async () => {
    const go = (address) => page.evaluate((to) => void (location = to), address);
    await go(addresses[0]);
    await until('the refusal', () => program.output.includes('] blocked other: link'));
    await go(addresses[1]);
    await until("the user's own browser", () => system.opened().length > 0);
    assert.deepEqual(system.opened(), [site.local]);
    assert.equal(await page.evaluate(() => location.origin), 'kq://app');
    assert.deepEqual(site.visits, []);
  });

  // In real use, a window of the program never loads another site. So the test uses a debugger to load one, and to
  // inject the script with which pages call the program.
  await t.test('in such a window it gets neither answers nor events', async () => {
    const bridge = await main.evaluate(() => {
      const file = new XMLHttpRequest();
      file.open('GET', '/bridge.js');
      file.send();
      return new Promise((read) => (file.onload = () => read(file.responseText)));
    });
    await page.goto('about:blank');
    assert.deepEqual(await page.evaluate(() => [origin, typeof window.kq]), ['null', 'undefined']);
    await page.evaluate(bridge);
    const channel = 'app:on-view-preferences-changed';
    const [stranger, ours] = [await hear(page, channel), await hear(main, channel)];
    const refused = { error: 'Not allowed' };
    assert.deepEqual(await ipc(page, 'app:get-version'), refused);

    await ipc(main, 'app:patch-view-preferences', {});
    await until('the event', async () => (await ours()).length > 0);
    // The program has just sent an event to its own page. The foreign page must not get it. Events arrive before the
    // answers to later calls. So the test makes a call from the foreign page, waits for the answer, and then checks
    // that this page has received no event.
    assert.deepEqual(await shell(page, 'window|title'), refused);
    assert.deepEqual(await stranger(), []);
  });
});

test('no page records the screen or the microphone, and only the main window the camera', async (t) => {
  const program = await startProgram(t, {
    env: { QTWEBENGINE_CHROMIUM_FLAGS: '--use-fake-device-for-media-stream' },
  });
  const main = await program.page('main');
  await ipc(main, 'app:open-settings-window');
  await main.evaluate(() => void (window.popout = window.open(window.kq.popouts)));
  const allowed = (page) =>
    page.evaluate(async () => {
      const devices = navigator.mediaDevices;
      const screen = { mandatory: { chromeMediaSource: 'desktop' } };
      const ways = {
        notices: async () => (await Notification.requestPermission()) === 'granted',
        camera: () => devices.getUserMedia({ video: true }),
        microphone: () => devices.getUserMedia({ audio: true }),
        both: () => devices.getUserMedia({ audio: true, video: true }),
        screen: () => devices.getDisplayMedia({ video: true }),
        'screen and sound': () => devices.getDisplayMedia({ video: true, audio: true }),
        'screen as a camera': () => devices.getUserMedia({ video: screen }),
        'sound of the desktop': () => devices.getUserMedia({ audio: screen, video: screen }),
      };
      const reached = [];
      for (const [name, way] of Object.entries(ways))
        if (await way().catch(() => false)) reached.push(name);
      return reached;
    });
  const others = [await program.page('settings'), await program.pageAt('kq://app/popout.html')];
  assert.deepEqual(await allowed(main), ['notices', 'camera']);
  for (const page of others) assert.deepEqual(await allowed(page), ['notices']);
  // The program has just refused the camera to the other pages. The main window must still be allowed to use it.
  assert.deepEqual(await allowed(main), ['notices', 'camera']);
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
    await new Promise((loaded) => document.body.append(Object.assign(frame, { onload: loaded })));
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
    window.popout = window.open(window.kq.popouts, 'video', 'width=500,height=300');
  });
  const page = await program.pageAt('kq://app/popout.html');
  await until('the pop-out', () => page.evaluate(() => document.readyState === 'complete'));
  await main.evaluate(() => {
    window.popout.document.title = 'Film night';
    window.popout.document.body.append('Hello');
  });
  assert.equal(await page.evaluate(() => document.body.innerText.trim()), 'Hello');
  assert.deepEqual(await page.evaluate(attack), ['our files']);

  await page.evaluate(() => void (location = 'kq://app/index.html')).catch(() => {});
  await page.evaluate(() => void (location = 'http://elsewhere.example/')).catch(() => {});
  assert.equal(await page.evaluate(() => location.pathname), '/popout.html');
});
