import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { family, isRunning } from './processes.mjs';
import { ipc, startProgram, until } from './program.mjs';

test('a second start brings the window to the front, hands its link over, and ends', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await ipc(main, 'app:hide-main-window');
  await until('the hidden window', () => main.evaluate(() => document.visibilityState === 'hidden'));

  await main.evaluate(() => {
    window.links = [];
    window.kq.on(({ channel, args }) => channel === 'app:on-connect-url' && window.links.push(args[0]));
  });
  assert.equal(await program.startAgain('tkqserver://voice.example.org?nickname=Ada&password=secret'), 0);
  await until('the window in front', () => main.evaluate(() => document.visibilityState === 'visible'));
  const link = await until('the link', () => main.evaluate(() => window.links[0]));
  assert.deepEqual([link.address, link.nickname, link.password], ['voice.example.org', 'Ada', 'secret']);
});

test('the program can be ended whatever its page does', async (t) => {
  const ways = {
    'asked by the page': (main) => ipc(main, 'app:quit').catch(() => {}),
    'its window closed': (main) => main.evaluate(() => void window.kq.shell('plugin:window|close')).catch(() => {}),
    'its window closed after the page crashed': async (main, program) => {
      const session = await main.createCDPSession();
      session.send('Page.crash').catch(() => {});
      await sleep(300);
      await program.closeWindow('Talvori KQ');
    },
    'its window closed while the page hangs': async (main, program) => {
      main.evaluate(() => void setTimeout(() => { for (;;); })).catch(() => {});
      await sleep(300);
      await program.closeWindow('Talvori KQ');
    },
    'told by the system': (_, program) => program.child.kill('SIGTERM'),
  };
  for (const [way, end] of Object.entries(ways))
    await t.test(way, async (t) => {
      const program = await startProgram(t);
      const main = await program.page('main');
      await until('the window', () => main.evaluate(() => document.visibilityState === 'visible'));
      const processes = family(program.child.pid);
      await end(main, program);
      const code = await Promise.race([program.exit, sleep(12_000, 'it still runs')]);
      assert.equal(code, 0, program.output);
      await until('the end of its helpers', () => !processes.some(isRunning));
    });
});

test('the program keeps to its own folders, and the console quiet', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'kq-home-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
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
    assert.equal(program.output.replace(/^DevTools listening.*/gm, '').trim(), ''); // which the test has asked for
  }
  const elsewhere = files().filter((file) => !/^(run|\.cache|\.local\/share\/Talvori KQ)\//.test(file));
  assert.deepEqual(elsewhere.sort(), [
    '.config/mimeapps.list', // connect links lead here
    '.config/pulse/cookie',
    '.local/share/applications/com.talvori.kq.desktop',
    '.local/share/icons/hicolor/128x128/apps/com.talvori.kq.png',
  ]);
});

test('what a page has just stored is there at the next start', async (t) => {
  const data = mkdtempSync(join(tmpdir(), 'kq-data-'));
  t.after(() => rmSync(data, { recursive: true, force: true }));
  for (let i = 0; i < 8; ++i) {
    const program = await startProgram(t, { env: { TALVORI_KQ_DATA: data } });
    const main = await program.page('main');
    assert.equal(await main.evaluate(() => localStorage.getItem('start')), i ? String(i - 1) : null);
    await main.evaluate((value) => localStorage.setItem('start', value), String(i));
    await sleep(100); // nobody is faster
    program.child.kill();
    assert.equal(await program.exit, 0);
  }
});
