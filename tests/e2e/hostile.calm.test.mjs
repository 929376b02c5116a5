// A hostile server or service cannot block the program, whatever it sends.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startHostile } from './hostile.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, longestWait, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';
import { startServices } from './services.mjs';

test('a hostile server does not block the program', async (t) => {
  const { program, page, state, connect, say, listened, name, comeBack } = await startHostile(t);

  await t.test('a text that is hard to parse does not block the page', async (t) => {
    const wait = await longestWait(page, async () => {
      for (const hard of [
        `http:\\/\\/a${']'.repeat(8000)}`,
        '[b]'.repeat(2700),
        '[url]'.repeat(1600),
        '[code]'.repeat(1300),
      ])
        await say(`notifytextmessage targetmode=3 invokerid=9 invokername=Hard invokeruid=hard msg=${hard}`);
      await listened();
    });
    t.diagnostic(`the page answered after ${wait} ms at the latest`);
    assert.ok(wait < 1_500, `${wait} ms`);
  });

  await t.test('no single command blocks the program', async (t) => {
    const file = join(program.home, 'command');
    let longest = 0;
    // With these ids, all channels would land in the same bucket of a hash table with 85,229 buckets, which would
    // make the table extremely slow.
    const channels = Array.from({ length: 60_000 }, (_, i) => `cid=${(i + 1) * 85_229}`);
    for (const command of [`notifychannellist ${channels.join('|')}`, `notifyrtcsessiondescription mode=${'\r'.repeat(4_000_000)}`]) {
      writeFileSync(file, command);
      await ipc(page, 'chat:send-message', { channelId: 'server', text: `!read ${file}` });
      for (const end = Date.now() + 4_000; Date.now() < end; await sleep(20)) {
        const start = Date.now();
        await ipc(page, 'voice:get-state');
        longest = Math.max(longest, Date.now() - start);
      }
    }
    t.diagnostic(`the program answered after ${longest} ms at the latest`);
    assert.ok(longest < 5_000, `${longest} ms`);
    await ipc(page, 'connection:disconnect');
    assert.equal(await connect(), 'connected');
  });

  await t.test('thousands of groups do not block the page, not even in a background tab', async (t) => {
    const friends = await startServer(t);
    const { activeConnectionId: hostile } = await ipc(page, 'connection:list');
    const there = { address: friends.address, newTab: true };
    assert.equal(await ipc(page, 'connection:connect', there), 'connected');
    const { activeConnectionId: friendly } = await ipc(page, 'connection:list');
    await ipc(page, 'connection:set-active', { connectionId: hostile });
    const wait = await longestWait(page, async () => {
      await say('notifyservergrouplist sgid=9{n} name=Group\\s{n} type=1 sortid={n}', 2_000);
      await say('notifychannelgrouplist cgid=9{n} name=Group\\s{n} type=1 sortid={n}', 2_000);
      await ipc(page, 'connection:set-active', { connectionId: friendly });
      await sleep(3_000);
    });
    t.diagnostic(`the page answered after ${wait} ms at the latest`);
    assert.ok(wait < 2_000, `${wait} ms`);
    await ipc(page, 'connection:disconnect', { connectionId: friendly });
    await ipc(page, 'connection:set-active', { connectionId: hostile });
    await listened();
  });

  await t.test('thousands of broadcasts neither block the page nor cover the chat', async (t) => {
    const wait = await longestWait(page, async () => {
      await say('notifybroadcastvideo sclid={n} bt=1 bid={n}', 20_000);
      await page.waitForSelector('.stage ul');
    });
    t.diagnostic(`the page answered after ${wait} ms at the latest`);
    assert.ok(wait < 2_000, `${wait} ms`);
    const [list, chat] = await page.evaluate(() =>
      ['.stage ul', '.chat-area'].map((part) => document.querySelector(part).getBoundingClientRect().toJSON()),
    );
    assert.ok(list.bottom <= chat.top && chat.height > 200, JSON.stringify({ list, chat }));
    await say('notifybroadcastvideo sclid=0 bt=1 bid=0');
    await page.waitForSelector('.stage', { hidden: true });
  });

  await t.test('a flood of messages does not block the page', async (t) => {
    const wait = await longestWait(page, async () => {
      await say(
        'notifytextmessage targetmode=3 msg=number\\s{n} invokerid=9 invokername=Flood invokeruid=flood',
        60_000,
      );
      await say('notifyserveredited virtualserver_name=After\\sthe\\sflood').catch(() => 'its answer comes late');
      await until(
        'its end',
        async () => (await name()) === 'After the flood' || (await state()) !== 'connected',
        60_000,
      );
    });
    t.diagnostic(`the page answered after ${wait} ms at the latest`);
    assert.ok(wait < 2_000, `${wait} ms`);
    await comeBack();
  });

  await t.test('very long lists leave the windows usable', async () => {
    const lie = (count, command, row) =>
      ipc(page, 'chat:send-message', {
        channelId: 'server',
        text: `!lie ${count} ${command} ${Buffer.from(row).toString('base64')}`,
      });
    await lie(100_000, 'banlist', 'banid={n} uid=somebody{n} created={n}');
    await ipc(page, 'app:open-dialog-window', { view: 'ban-list' });
    const bans = await program.page('dialog-ban-list');
    await bans.waitForSelector('.table-body', { timeout: 60_000 });
    await bans.focus('.table-rows');
    await bans.keyboard.down('Control');
    await bans.keyboard.press('a');
    await bans.keyboard.up('Control');
    await press(bans, 'Lift ban…');
    await shows(bans, '.dialog', 'Lift 100000 bans?');
    await press(bans, 'Cancel');

    await lie(150_000, 'logquery', 'timestamp=1700000000000 action=noise{n}');
    await ipc(page, 'app:open-dialog-window', { view: 'admin-tool', params: { mode: 'serverLog' } });
    const log = await program.page('dialog-admin-tool');
    await log.waitForSelector('.table-body', { timeout: 60_000 });
    await ipc(page, 'chat:send-message', { channelId: 'server', text: '!honest' });
  });
});

test('no answer of a web service blocks the program or ends its window', async (t) => {
  const web = await startServices(t);
  const program = await startProgram(t, { ...english, services: web.services });
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  const much = `[${'[],'.repeat(5_500_000)}[]]`;
  for (const path of ['/api/servers', '/api/packs.php', '/api.php'])
    web.answers[path] = (_, response) => response.end(`{"ok":true,"servers":${much}}`);
  let [longest, over] = [0, false];
  const watch = (async () => {
    for (; !over; await sleep(20)) {
      const start = Date.now();
      await ipc(page, 'voice:get-state');
      longest = Math.max(longest, Date.now() - start);
    }
  })();
  for (const channel of ['weblist:list-servers', 'soundpack:list-available', 'updater:refresh']) await ipc(page, channel);
  over = true;
  await watch;
  t.diagnostic(`the program answered after ${longest} ms at the latest`);
  assert.ok(longest < 2_000, `${longest} ms`);
});
