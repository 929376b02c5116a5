// A screen share can end in many ways. Each time the capture stops, the viewers' picture disappears, and the user
// reads the reason.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const capturing = ({ pid }) =>
  readdirSync(`/proc/${pid}/task`).some((thread) => {
    try {
      return readFileSync(`/proc/${pid}/task/${thread}/comm`, 'utf8') === 'kq-capture\n';
    } catch {
      return false; // the thread has just ended
    }
  });

test('a share ends', async (t) => {
  const server = await startServer(t, '--video');
  const join = async (nickname) => {
    const program = await startProgram(t, english);
    const page = await program.page('main');
    await ipc(page, 'connection:connect', { address: server.address, nickname });
    await shows(page, '.voice-dock', `${nickname} · Lobby`);
    return { program, page };
  };
  const { page: ana } = await join('Ana'); // Ana joins first, so she is the administrator
  const { program, page: mira } = await join('Mira');

  const number = async () => Number((await ana.$eval(row('Mira'), ({ id }) => id)).replace('row-u-', ''));
  let other;
  const open = async (title) => {
    const window = spawn('xmessage', ['-title', title, '-geometry', '640x360', 'Hello']);
    t.after(() => window.kill());
    other = window;
    await until('the window', async () =>
      (await ipc(mira, 'media:list-sources', { thumbnails: false })).some(({ label }) => label === title),
    );
  };
  const share = async () => {
    await open('Letters');
    await press(mira, 'Show your screen or camera');
    await mira.locator('.pick-source li button[title="Letters"]').click();
    await shows(ana, '.stage', 'Mira: screen');
    await until('the recording', () => capturing(program.child));
  };

  const comeBack = async () => {
    if ((await ipc(mira, 'connection:get-state')) !== 'connected')
      await ipc(mira, 'connection:connect', { address: server.address, nickname: 'Mira' });
    await ipc(mira, 'connection:join-channel', { channelId: '1' });
    await shows(mira, '.voice-dock', 'Mira · Lobby');
    const close = '.dialog-buttons button:first-child, .notice-close';
    await until('no message', () =>
      mira.$$eval(close, (all) => {
        for (const each of all) each.click(); // repeated, since some messages ignore clicks in their first second
        return all.length === 0;
      }),
    );
  };
  const reload = () => mira.reload();
  const crash = async () => {
    const loaded = new Promise((done) => mira.once('load', done));
    (await mira.createCDPSession()).send('Page.crash').catch(() => {});
    await loaded;
  };
  const forbid = (name) => async () => {
    const subject = { kind: 'channel', channelId: '2' };
    const value = { subject, name, mode: 'value', value: 0 };
    assert.equal(await ipc(ana, 'permissions:set-value', value), null);
    await ipc(mira, 'connection:join-channel', { channelId: '2' });
  };
  const kick = async () => ipc(ana, 'connection:kick-client', { clientId: await number(), reasonId: 5 });

  await t.test('and does not begin again with a window that has taken the place of the old one', async () => {
    await share();
    await reload();
    await shows(mira, '.notices', 'Show again');
    other.kill();
    await open('Diary');
    await press(mira, 'Show again');
    await mira.waitForSelector('.pick-source button[title="Diary"]');
    assert.ok(!capturing(program.child));
    other.kill();
    await comeBack();
  });

  await t.test('in its sound alone when the user turns that off for the next one', async () => {
    const sound = '.sharing [aria-label="Go on without the sound"]';
    await ipc(mira, 'app:patch-view-preferences', { shareSound: true });
    await share();
    await mira.waitForSelector(sound);
    await press(mira, 'Show your screen or camera');
    await mira.locator('.pick-source .switch').click();
    await until('the end of the sound', async () => !(await mira.$(sound)));
    await press(mira, 'Cancel');
    assert.ok(capturing(program.child));
    await mira.click('.sharing button');
    other.kill();
    await comeBack();
  });

  await t.test('and begins again without the sound that was ended, and on no other server', async () => {
    await ipc(mira, 'app:patch-view-preferences', { shareSound: true });
    await share();
    await press(mira, 'Go on without the sound');
    await reload();
    await press(mira, 'Show again');
    await shows(mira, '.sharing', 'Letters');
    assert.equal(await mira.$('.sharing [aria-label="Go on without the sound"]'), null);
    await reload();
    await shows(mira, '.notices', 'Show again');
    const elsewhere = await startServer(t, '--video');
    await ipc(mira, 'connection:connect', { address: elsewhere.address, nickname: 'Mira' });
    await until('no offer from the server before', () =>
      mira.evaluate(() => document.querySelector('.notices').innerText === ''),
    );
    assert.ok(!capturing(program.child));
    other.kill();
    await ipc(mira, 'connection:connect', { address: server.address, nickname: 'Mira' });
    await comeBack();
  });

  for (const [how, end, why] of [
    ['by a click', () => mira.click('.sharing button')],
    ['from the panel', () => ipc(mira, 'media:stop-sharing')],
    ['with its window', () => other.kill(), 'it was closed'],
    ['with a page that is loaded again', reload, 'the program’s window was loaded again'],
    ['with a page that crashes', crash, 'the program’s window was loaded again'],
    ['where nothing may be sent', forbid('i_video_max_kbps'), 'You may not show your screen or camera here'],
    ['where it is forbidden', forbid('b_video_screen'), 'You lack the permission'],
    ['when he is thrown out', kick, 'you are no longer on the server'],
    ['when he leaves', () => ipc(mira, 'connection:disconnect')],
    ['when the server is gone', () => server.stop(), 'the connection was lost'],
  ])
    await t.test(how, async () => {
      await share();
      await end();
      await until('the end of the recording', () => !capturing(program.child));
      if (why) await shows(mira, '.notices', `“Letters” is no longer shown: ${why}`);
      else assert.equal(await mira.evaluate(() => document.querySelector('.notices').innerText), '');
      await until('the end of the sign', () => mira.evaluate(() => !document.querySelector('.sharing')));
      if (server.child.exitCode === null)
        await until('the end for others', () => ana.evaluate(() => !document.querySelector('.stage')));
      other.kill();
      if (server.child.exitCode === null) await comeBack();
    });
});
