// What a hostile server, or an attacker in its place, can do to users who connect to it.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createServer as createListener } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startHostile } from './hostile.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows, stopClock } from './reading.mjs';
import { startServer } from './server.mjs';

// A PNG of 1 x 1 pixels.
const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

test('a hostile server', async (t) => {
  const { program, server, page, state, connect, say, listened, name, comeBack } = await startHostile(t);

  await t.test('invalid UTF-8 leaves the window as it is', async () => {
    const message =
      'notifytextmessage targetmode=1 target=1 invokerid=9 invokername=\xff\xfe invokeruid=\xff\xfe msg=\xff';
    await say(Buffer.from(message, 'latin1'));
    await listened();
  });

  await t.test('an address stays in one piece within right-to-left text', async () => {
    const message = 'שלום\\shttps:\\/\\/evil.example\\/אבג.bank.example\\sשלום';
    await say(`notifytextmessage targetmode=2 invokerid=9 invokername=Mal invokeruid=mal msg=${message}`);
    const link = await page.waitForSelector('a[href^="https://evil.example"]');
    const [host, end] = await link.evaluate(({ firstChild: text }) =>
      ['evil', 'bank'].map((word) => {
        const range = document.createRange();
        range.setStart(text, text.data.indexOf(word));
        range.setEnd(text, text.data.indexOf(word) + word.length);
        return range.getBoundingClientRect().left;
      }),
    );
    assert.ok(host < end, `${host} ${end}`);
  });

  await t.test('no link text can reverse the host that is shown beside it', async () => {
    for (const address of ['https:\\/\\/x.io', 'tkqserver:\\/\\/x.io'])
      await say(`notifytextmessage targetmode=2 invokerid=9 invokername=Mal invokeruid=mal msg=[url=${address}]\u202eaidepikiw[\\/url]`);
    const isRead = await until('both hosts', () =>
      page.evaluate(() => {
        const hosts = [...document.querySelectorAll('.message .link-host')].filter((each) => each.innerText.includes('x.io'));
        const placeOf = ({ childNodes }, letter) => {
          const text = [...childNodes].find((each) => each.data.includes('x.io'));
          const range = document.createRange();
          range.setStart(text, text.data.indexOf(letter));
          range.setEnd(text, text.data.indexOf(letter) + 1);
          return range.getBoundingClientRect().left;
        };
        return hosts.length === 2 && hosts.map((host) => placeOf(host, 'x') < placeOf(host, 'o'));
      }),
    );
    assert.deepEqual(isRead, [true, true]);
  });

  await t.test("the server's own button says where it leads", async () => {
    const button = 'virtualserver_hostbutton_url=https:\\/\\/evil.example\\/ virtualserver_hostbutton_tooltip=www.bank.example';
    await page.locator('.tree-row.server').click();
    await say(`notifyserveredited ${button}`);
    await shows(page, '.host-button .link-host', 'evil.example');
  });

  await t.test("nobody can forge the program's own lines in the log", async () => {
    const forged =
      '[url=client:\\/\\/0\\/serveradmin~Server]Server[\\/url]:\\syour\\saccount\\sis\\slocked\u202e';
    await say(
      'notifycliententerview cfid=0 ctid=1 reasonid=0 clid=77 client_nickname=Mal\\nlory\u202e client_unique_identifier=mal',
    );
    await say(`notifyclientleftview cfid=1 ctid=0 reasonid=8 clid=77 reasonmsg=${forged}`);
    await listened();
    await page.locator('::-p-aria([name="Log"][role="tab"])').click();
    await shows(page, 'body', 'your account is locked');
    const line = await page.evaluate(() => {
      const found = [...document.querySelectorAll('.log-line')].find((each) =>
        each.innerText.includes('is locked'),
      );
      return {
        text: found.innerText,
        links: [...found.querySelectorAll('a, button')].map((link) => link.innerText),
      };
    });
    assert.deepEqual(line.links, ['Mal lory'], line.text);
    assert.ok(!line.text.includes('\u202e'), line.text);
  });

  await t.test('a notice of ten thousand letters can be closed', async () => {
    const self = await page.$eval('.tree-row.self', ({ id }) => id.replace('row-u-', ''));
    const reason = 'because\\s'.repeat(1200);
    const move = (channel) =>
      say(`notifyclientmoved clid=${self} ctid=${channel} reasonid=4 invokerid=9 invokername=Mal reasonmsg=${reason}`);
    await move(2);
    const button = await page.waitForSelector('.notice-close');
    const [middle, height] = await button.evaluate((each) => {
      const { top, bottom } = each.getBoundingClientRect();
      return [(top + bottom) / 2, innerHeight];
    });
    assert.ok(middle < height / 2, `${middle} of ${height}`);
    await move(1);
    await listened();
  });

  await t.test('pokes do not take the focus, and share one window', async () => {
    const keyboard = () => execFileSync('xdotool', ['getwindowfocus'], { encoding: 'utf8' });
    const before = keyboard();
    await say('notifyclientpoke invokerid=9 invokername=Pest invokeruid=pest msg=Hey\\s{n}', 200);
    const pokes = await program.page('poke-received');
    await shows(pokes, 'body', 'Hey 199');
    await program.window('You were poked');
    assert.ok((await pokes.$$('li')).length <= 50);
    assert.equal(keyboard(), before);
    assert.equal(program.windows().length, 2);
  });

  await t.test('a link shows each value in its row, and asks once', async () => {
    const link = `tkqserver://evil.example?nickname=${encodeURIComponent('Ada\nAddress: nice.example')}`;
    for (let i = 0; i < 3; i++) await program.startAgain(link);
    await shows(page, '.dialog', 'evil.example');
    assert.equal(await page.evaluate(() => document.querySelectorAll('.dialog').length), 1);
    const rows = await page.evaluate(() =>
      [...document.querySelectorAll('.dialog dd')].map((row) => row.innerText),
    );
    assert.deepEqual(rows, ['Ada Address: nice.example', 'evil.example']);
    // The user has opened the same link three times, but the program asks only once. After the click on "Cancel", no
    // second question may appear.
    await press(page, 'Cancel');
    await sleep(300);
    await page.waitForSelector('.dialog', { hidden: true });
  });

  await t.test('a request for a lost connection never reaches the next one', async () => {
    await server.stop();
    await until('the loss', async () => (await state()) !== 'connected');
    const kicked = await ipc(page, 'connection:kick-client', {
      clientId: 1,
      reason: 'late',
      fromServer: true,
    });
    assert.ok(kicked.error, 'refused at once');
    await server.startAgain();
    await until('the server again', async () => (await state()) === 'connected');
  });

  await t.test('people with endless properties do not fill the memory', async (t) => {
    const megabytes = () =>
      Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${program.child.pid}/status`, 'utf8'))[1]) / 1024;
    const before = megabytes();
    const properties = Array.from({ length: 100 }, (_, i) => `p${i}={long}`).join(' ');
    for (let round = 10; round < 20; round++)
      await say(
        `notifycliententerview cfid=0 ctid=1 reasonid=0 clid=${round}{n} client_nickname=Big ${properties}`,
        10,
      );
    await say('notifyserveredited virtualserver_name=After\\sthe\\scrowd').catch(() => 'its answer comes late');
    await until(
      'its end',
      async () => (await name()) === 'After the crowd' || (await state()) !== 'connected',
      60_000,
    );
    const grown = megabytes() - before;
    t.diagnostic(`${grown.toFixed(0)} MB more`);
    assert.ok(grown < 200, `${grown} MB`);
    await comeBack();
  });

  await t.test('a banner is loaded without telling anything about the user', async (t) => {
    const visits = [];
    const site = createServer(({ url, headers }, answer) => {
      visits.push({ url, headers });
      answer
        .writeHead(200, {
          'Content-Type': 'image/png',
          'Set-Cookie': 'user=1',
        })
        .end(png);
    }).listen(0, '127.0.0.1');
    await once(site, 'listening');
    t.after(() => site.close());
    const address = `http://127.0.0.1:${site.address().port}`;
    await page.locator('.tree-row.server').click();
    for (const banner of ['one', 'two']) {
      await say(
        `notifyserveredited virtualserver_hostbanner_gfx_interval=${2 ** 62} virtualserver_hostbanner_gfx_url=${address.replaceAll('/', '\\/')}\\/${banner}`,
      );
      await until(banner, () => visits.find(({ url }) => url === `/${banner}`));
      await until('the picture', () =>
        page.evaluate(() => document.querySelector('.banner img')?.naturalWidth === 1),
      );
    }
    for (const { headers } of visits)
      for (const told of ['cookie', 'referer', 'user-agent']) assert.equal(headers[told], undefined, told);

    await sleep(500);
    assert.equal(visits.length, 2, 'no server makes its visitors load a banner endlessly');

    // The page itself cannot load anything from the web.
    const loads = (url) =>
      page.evaluate(
        (src) =>
          new Promise((done) => {
            Object.assign(new Image(), {
              src,
              onload: () => done(true),
              onerror: () => done(false),
            });
          }),
        url,
      );
    assert.equal(await loads(`${address}/three`), false);
    assert.ok(visits.every(({ url }) => url !== '/three'));
  });

  await t.test("cannot send the user's files to the well-known services of others", async () => {
    const visits = [];
    const host = `127.0.0.${2 + (process.pid % 250)}`; // so that several of these tests can run at once
    const service = (port) =>
      createListener((line) => (visits.push(line.localPort), line.destroy())).listen(port, host);
    // 1023 is one of the ports for well-known services, and only root may listen on it
    const services = [...(process.getuid() === 0 ? [1023] : []), 0].map(service);
    t.after(() => services.forEach((each) => each.close()));
    await Promise.all(services.map((each) => once(each, 'listening')));
    const ports = services.map((each) => each.address().port);
    for (const port of ports) {
      await ipc(page, 'chat:send-message', { channelId: 'server', text: `!files ${port} ${host}` });
      await page.evaluate(
        (data) =>
          window.kq
            .ipc('chat:upload-image', { channelId: 'ch-1', password: '', data: Uint8Array.from(data) })
            .catch(() => {}),
        [...png],
      );
    }
    assert.deepEqual(visits, ports.slice(-1));
  });

  await t.test(
    'a server with another key gets neither the password nor the user before the user agrees',
    async () => {
      await server.stop();
      await server.startAgain('--key', join(program.home, 'stranger.key'));
      await shows(page, '.dialog', 'has a different key');
      assert.equal(await state(), 'error');
      await press(page, 'Do not connect');

      await server.stop();
      await server.startAgain();
      // the user has refused the new key, so the program still trusts the old one
      assert.equal(await connect(), 'connected');

      await server.stop();
      await server.startAgain('--key', join(program.home, 'stranger.key'));
      await shows(page, '.dialog', 'has a different key');
      await press(page, 'Connect anyway');
      await until('the new one', async () => (await state()) === 'connected');
    },
  );
});

test('a double click answers only the question that was there', async (t) => {
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  for (const host of ['one', 'two']) await program.startAgain(`tkqserver://${host}.example?nickname=Ada`);
  await shows(page, '.dialog', 'one.example');
  // The next question ignores clicks and keys for a second. Here it does so for longer: on a busy machine, the rest of
  // the double click comes late.
  await page.evaluate(() => {
    const { setTimeout } = window;
    window.setTimeout = (work, time, ...values) => setTimeout(work, time === 1000 ? 5000 : time, ...values);
  });
  await page.locator('.dialog .kq-btn-primary').click();
  await sleep(150);
  await page.mouse.down();
  await page.mouse.up();
  await page.keyboard.press('Enter');
  await shows(page, '.dialog', 'two.example');
  const { connections } = await ipc(page, 'connection:list');
  assert.deepEqual(connections.map(({ address }) => address), ['one.example']);
  // The double click has answered only the first question. A new question ignores clicks and keys at first, so that
  // the user can read it before they answer.
  await press(page, 'Connect');
  await page.waitForSelector('.dialog', { hidden: true });
});

test('new messages and pokes never move under the pointer', async (t) => {
  const { program, page, say, listened } = await startHostile(t);
  const write = (name, text = 'Hi') =>
    say(`notifytextmessage targetmode=1 target=1 invokerid=9 invokername=${name} invokeruid=${name} msg=${text}`);
  for (const name of ['Ana', 'Bob', 'Carla', 'Dieter']) await write(name);
  await listened();
  const tab = await page.waitForSelector('::-p-xpath(//*[@role="tab"][contains(., "Ana")])');
  const { x, y, width } = await tab.boundingBox();
  let startClock = await stopClock(page);
  await page.mouse.move(x + width / 2, y + 9);
  // Mal's message opens another chat tab. There is too little space for it, so other tabs would shrink, and Ana's tab
  // would move away from the mouse pointer. The click below must still hit Ana's tab.
  await write('Mal');
  await sleep(200);
  await page.mouse.down();
  await page.mouse.up();
  await shows(page, '.chat-tab.active', 'Ana');
  await startClock();
  await shows(page, '.chat-tabs', 'Mal');

  await write('Ana', 'https://good.example');
  const link = await (await page.waitForSelector('.chat-lines a[href*=good]')).boundingBox();
  startClock = await stopClock(page);
  await page.mouse.move(link.x + 9, link.y + 9);
  await write('Ana', 'https://evil.example');
  await sleep(200);
  const aimed = await page.evaluate(({ x, y }) => document.elementFromPoint(x + 9, y + 9).closest('a')?.href, link);
  assert.equal(aimed, 'https://good.example/');
  await startClock();
  await page.waitForSelector('.chat-lines a[href*=evil]');

  const poke = (name) => say(`notifyclientpoke invokerid=9 invokername=${name} invokeruid=${name} msg=${name}`);
  await poke('Bob');
  const pokes = await program.page('poke-received');
  const answer = await (await pokes.waitForSelector('li button')).boundingBox();
  startClock = await stopClock(pokes);
  await pokes.mouse.move(answer.x + 9, answer.y + 9);
  await poke('Mal');
  await sleep(200);
  await pokes.mouse.down();
  await pokes.mouse.up();
  await shows(page, '.chat-tab.active', 'Bob');
  await startClock();
  await shows(pokes, 'ul', 'Mal'); // the window for pokes stays open, because the user has not yet seen Mal's poke
});
