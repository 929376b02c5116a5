import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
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
    'its window closed': (main) => main.evaluate(() => void window.kq.shell('plugin:window|close')),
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
      await end(main, program);
      const code = await Promise.race([program.exit, sleep(12_000, 'it still runs')]);
      assert.equal(code, 0, program.output);
    });
});
