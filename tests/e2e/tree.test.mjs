// Tests the channel tree with a real mouse and keyboard, because the system and not the page handles context menus
// and drag and drop.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { downTo, menuLines, openMenu, overhearMenus } from './menu.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, row, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';

const xdotool = (...args) => execFileSync('xdotool', args.map(String), { encoding: 'utf8' });

async function pointAt(page, name, shift = 0, lower = 0) {
  await page.waitForSelector(row(name));
  const { x, y } = await page.$eval(row(name), async (element) => {
    const corner = await window.kq.shell('plugin:window|inner_position', {});
    const box = element.getBoundingClientRect();
    return { x: corner.x + box.x + box.width / 2, y: corner.y + box.y + box.height / 2 };
  });
  xdotool('mousemove', Math.round(x) + shift, Math.round(y) + lower);
}

async function click(page, name, ...how) {
  // If a window opens below the mouse pointer, the window notices the pointer only when it moves. So the test moves
  // the pointer a little.
  let wobble = 0;
  await until(
    `the pointer on ${name}`,
    async () => (await pointAt(page, name, ++wobble % 2), page.$(`${row(name)}:hover`)),
  );
  xdotool(...how);
}

test('menus and dragging', async (t) => {
  const server = await startServer(t, '--talkers', '3', '--echo');
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });

  // Chooses an entry in a context menu: the first and the last one with the mouse, all others with the keyboard.
  async function choose(name, line, where = page) {
    await overhearMenus(where);
    await click(where, name, 'click', 3);
    const { x, y, width, height } = await until('the menu', () => openMenu(program));
    const keys = await downTo(where, line);
    const isFirst = keys.length === 1;
    if (!isFirst && keys.length < (await menuLines(where)).length) {
      xdotool('key', ...keys, 'Return');
    } else {
      // The system's menu ignores clicks until the pointer has moved inside it.
      const level = isFirst ? y + 16 : y + height - 16;
      for (let step = 1; step <= 10; step++) xdotool('mousemove', x + Math.round((width * step) / 14), level);
      xdotool('click', 1);
    }
    await until('the menu to close', () => !openMenu(program));
  }
  const channelOf = async (name) => {
    const find = (node) =>
      node.children?.some((each) => each.name === name) ? node.name : node.children?.map(find).find(Boolean);
    return find((await ipc(page, 'connection:get-tree'))[0]);
  };
  const arrives = (name, channel) =>
    until(
      `${name} in ${channel}`,
      async () =>
        (await channelOf(name)) === channel &&
        page.$eval(
          '.channel-tree',
          (tree, wanted, place) => {
            const rows = [...tree.querySelectorAll('.tree-row')];
            const nameOf = (each) => each.querySelector('.tree-name')?.textContent;
            const at = rows.findIndex((each) => nameOf(each) === wanted);
            const above = rows.slice(0, Math.max(0, at)).findLast((each) => !each.classList.contains('user'));
            return above && nameOf(above) === place;
          },
          name,
          channel,
        ),
    );
  // During drag and drop, the page allows a drop a moment before the window system knows about it. So the test moves
  // the pointer for a while before it releases the mouse button.
  async function settle(name, shift, lower) {
    for (const step of [1, 2, 3]) await pointAt(page, name, (shift % 8) + step, lower).then(() => sleep(50));
  }
  async function hold(name, channel) {
    await click(page, name, 'mousedown', 1);
    let wobble = 0;
    await until(`${channel} to light up`, async () => {
      await pointAt(page, channel, ++wobble % 8);
      return page.$(`${row(channel)}.drop-target`);
    });
    return wobble;
  }
  const drag = (name, channel) =>
    hold(name, channel)
      .then((wobble) => settle(channel, wobble))
      .finally(() => xdotool('mouseup', 1));

  await t.test('a person: a private message, ready to be written', async () => {
    await choose('Echo', 'Private message');
    await page.waitForSelector('textarea[aria-label="Message to Echo"]:focus');
    xdotool('type', 'Anybody there?');
    xdotool('key', 'Return');
    await shows(page, '.message:not(.own)', 'Anybody there?');
  });

  await t.test('a glance at the tree does not end what the user is writing', async () => {
    await page.click('textarea');
    xdotool('type', 'See you ');
    await until('the words', () => page.$eval('textarea', ({ value }) => value === 'See you '));
    await click(page, 'Games', 'click', 1);
    await page.waitForSelector(`${row('Games')}.selected`);
    await click(page, 'Echo', 'click', 3);
    await until('the menu', () => openMenu(program));
    xdotool('key', 'Escape');
    await until('the menu to close', () => !openMenu(program));
    xdotool('type', 'there');
    xdotool('key', 'Return');
    await shows(page, '.chat-lines', 'See you there');
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  await t.test('a person: the name is copied', async () => {
    await choose('Talker 2', 'Copy name');
    await page.click('textarea');
    await until('the name', async () => {
      xdotool('key', 'ctrl+a', 'ctrl+v');
      return page.$eval('textarea', ({ value }) => value === 'Talker 2');
    });
  });

  await t.test('a person: muted for me, and it shows', async () => {
    await choose('Talker 1', 'Mute for me');
    await page.waitForSelector(`${row('Talker 1')}[aria-label*="muted for you"]`);
  });

  await t.test('a typed letter leads to the next line of a menu that begins with it', async () => {
    await click(page, 'Talker 2', 'click', 3);
    await until('the menu', () => openMenu(program));
    xdotool('key', 'k', 'k', 'Return');
    await shows(page, '.dialog', 'Kick Talker 2 from the server?');
    await press(page, 'Cancel');
    await page.waitForSelector('.dialog', { hidden: true });
  });

  await t.test('a right click that slips chooses nothing in its menu', async () => {
    await click(page, 'Games', 'mousedown', 3, 'sleep', 0.3, 'mousemove_relative', 9, 9, 'sleep', 0.05, 'mouseup', 3);
    // if the click had chosen an entry of the menu by mistake, the menu would close within this time
    await sleep(300);
    await until('the menu', () => openMenu(program));
    xdotool('key', 'Escape');
    await until('the menu to close', () => !openMenu(program));
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  await t.test('a quick hand chooses a line of the menu with the right button held', async () => {
    const moves = ['mousemove_relative', 20, 9, 'sleep', 0.02, 'mousemove_relative', 20, 9, 'sleep', 0.02];
    const message = () => page.$('textarea[aria-label="Message to Talker 2"]:focus');
    await until('the private message', async () => {
      await click(page, 'Talker 2', 'mousedown', 3, 'sleep', 0.3, ...moves, 'mouseup', 3);
      await sleep(300);
      // on a busy machine the menu opens only after the button was released, and then stays open
      await until('the menu or the message', async () => openMenu(program) || message());
      if (openMenu(program)) xdotool('key', 'Escape');
      return message();
    });
  });

  await t.test('a click that slips moves nobody', async () => {
    await page.evaluate(() => addEventListener('dragend', () => (window.hasDragged = true)));
    await click(page, 'Talker 3', 'mousedown', 1, 'mousemove_relative', 0, 9, 'mousemove_relative', 0, 9, 'mouseup', 1);
    await until('the end of the drag', () => page.evaluate(() => window.hasDragged));
    await click(page, 'Quiet corner', 'click', 1);
    await page.waitForSelector(`${row('Quiet corner')}.selected`);
    // Simulates a click during which the pointer slips, so that the window system starts a drag before the click
    // ends. This must not move the person to another channel.
    await page.$eval(
      row('Talker 3'),
      (person, channel) => {
        const dataTransfer = new DataTransfer();
        const tell = (Kind, type, place, clientY) =>
          place.dispatchEvent(new Kind(type, { bubbles: true, cancelable: true, dataTransfer, clientY }));
        tell(PointerEvent, 'pointerdown', person, 100);
        tell(DragEvent, 'dragstart', person, 104);
        tell(DragEvent, 'drop', document.querySelector(channel), 118);
      },
      row('Games'),
    );
    // The server answers requests in order. So after this answer it has also handled all earlier requests.
    await ipc(page, 'connection:list-channel-files', { channelId: 'ch-1', path: '/' });
    assert.equal(await channelOf('Talker 3'), 'Lobby');
  });

  await t.test('a person is dragged into a channel', async () => {
    await drag('Echo', 'Quiet corner');
    await arrives('Echo', 'Quiet corner');

    // A user who drags fast moves the pointer only once over the target channel before the drop.
    await hold('Echo', 'Games')
      .then(async () => {
        await pointAt(page, 'Lobby');
        await page.waitForSelector(`${row('Lobby')}.drop-target`);
        await sleep(150);
      })
      .finally(() => xdotool('mouseup', 1));
    await arrives('Echo', 'Lobby');
    await drag('Echo', 'Quiet corner');
    await arrives('Echo', 'Quiet corner');
  });

  await t.test('several people are dragged, and kicked, together', async () => {
    await click(page, 'Talker 1', 'click', 1);
    await click(page, 'Talker 3', 'keydown', 'ctrl', 'click', 1, 'keyup', 'ctrl');
    await page.waitForSelector(`${row('Talker 3')}.selected`);
    await drag('Talker 1', 'Chess');
    await arrives('Talker 1', 'Chess');
    await arrives('Talker 3', 'Chess');

    await choose('Talker 3', 'Kick from server…');
    await shows(page, '.dialog', 'Kick 2 people from the server?');
    // The program asks whether to kick the two people. Before the user answers, they unsubscribe from all channels,
    // and no longer see who is in them. The kick must still work.
    const subscribe = (wanted) => ipc(page, 'connection:subscribe-all-channels', { subscribe: wanted });
    await subscribe(false);
    for (const name of ['Talker 1', 'Talker 3']) await page.waitForSelector(row(name), { hidden: true });
    await press(page, 'Kick');
    await page.waitForSelector('.dialog', { hidden: true });
    await subscribe(true);
    for (const name of ['Talker 1', 'Talker 3']) assert.equal(await channelOf(name), undefined);
    assert.equal(await channelOf('Talker 2'), 'Lobby');
  });

  await t.test('the tree scrolls to a person who is moved out of sight', async () => {
    const style = await page.addStyleTag({ content: '.channel-tree { max-height: 104px }' });
    await choose('Talker 2', 'Move to…');
    await page.locator('.dialog ::-p-text(Quiet corner)').click();
    await press(page, 'Move');
    await arrives('Talker 2', 'Quiet corner');
    await page.waitForFunction(
      (selector) => {
        const [there, tree] = [`${selector}.selected`, '.channel-tree'].map((each) =>
          document.querySelector(each)?.getBoundingClientRect(),
        );
        return there && there.top >= tree.top && there.bottom <= tree.bottom;
      },
      {},
      row('Talker 2'),
    );
    await style.evaluate((element) => element.remove());
  });

  await t.test('a channel is joined', async () => {
    await choose('Games', 'Join channel');
    await shows(page, '.voice-dock', 'Mira · Games');
  });

  await t.test('the server gets a channel with a password, and loses it again', async () => {
    await choose('Talvori test server', 'Create channel…');
    const form = await program.page('channel-edit');
    await write(form, 'Name', 'Attic');
    await form.type('[type=password]', 'key');
    await form.locator('.select button').click();
    await form.locator('::-p-aria([name="Permanent"][role="option"])').click();
    await press(form, 'Create').catch(() => {}); // the window may close before the click has finished
    await page.waitForSelector(`${row('Attic')}[aria-label*="password"]`);

    await choose('Attic', 'Join channel'); // the creator of a channel does not need to enter its password
    await shows(page, '.voice-dock', 'Mira · Attic');

    await choose('Attic', 'Delete channel…');
    await press(page, 'Delete');
    await page.waitForSelector(row('Attic'), { hidden: true });
  });

  await t.test('two channels are dragged together, and a line shows where they will stand', async () => {
    const names = () =>
      page.$$eval('.tree-row.channel .tree-name', (rows) => rows.map(({ textContent }) => textContent));
    await click(page, 'Quiet corner', 'click', 1);
    await click(page, 'Games', 'keydown', 'ctrl', 'click', 1, 'keyup', 'ctrl');
    await page.waitForSelector(`${row('Games')}.selected`);
    // without the pause, the program would take the next press of the mouse button for a double click
    await sleep(500);
    await click(page, 'Games', 'mousedown', 1);
    let wobble = 0;
    await until('the line', async () => {
      await pointAt(page, 'Lobby', ++wobble % 8, -10);
      return page.$('.drop-line');
    })
      .then(() => settle('Lobby', wobble, -10))
      .finally(() => xdotool('mouseup', 1));
    await until('the new order', async () => {
      const now = await names();
      return now.indexOf('Quiet corner') < now.indexOf('Lobby') && now.indexOf('Games') < now.indexOf('Lobby');
    });
  });

  await t.test('the tree in its own window and the main one work together', async () => {
    const itsOwnWindow = page.locator('::-p-aria([name="Channel tree in its own window"][role="checkbox"])');
    await itsOwnWindow.click();
    const tree = await program.page('channel-tree');
    await choose('Talker 2', 'Private message', tree);
    await shows(page, '.chat-tab.active', 'Talker 2');
    await shows(page, '.side-panel h2', 'Talker 2');

    // The user clicks a channel in the separate window of the channel tree. They think that the main window has the
    // focus, and type "hi" and Enter. This must not move them to the channel.
    const place = await page.$eval('.voice-dock', ({ innerText }) => innerText);
    await tree.locator(row('Games')).click();
    await tree.waitForSelector(`${row('Games')}.selected`);
    await tree.$eval(row('Games'), (channel) => {
      for (const key of ['h', 'i', 'Enter'])
        channel.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    });
    // The server answers requests in order. So after this answer it has also handled all earlier requests.
    await ipc(page, 'connection:list-channel-files', { channelId: 'ch-1', path: '/' });
    assert.equal(await page.$eval('.voice-dock', ({ innerText }) => innerText), place);

    await page.bringToFront();
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    await page.locator('.jump input').fill('Chess');
    await page.keyboard.press('Enter');
    await tree.waitForSelector(`${row('Chess')}.selected`);
    await tree.locator(row('Chess')).click({ count: 2 });
    await shows(page, '.voice-dock', 'Chess');
    // The user has entered this channel themselves. So the program does not show the notice "You are now in Chess".
    assert.doesNotMatch(await page.$eval('.notices', (notices) => notices.innerText), /You are now in Chess/);
    await itsOwnWindow.click();
  });

  await t.test('when a selected person leaves, the next row is not selected by itself', async () => {
    await click(page, 'Talker 2', 'click', 1);
    await shows(page, '.side-panel h2', 'Talker 2');
    const clientId = await page.$eval(row('Talker 2'), ({ id }) => Number(id.replace('row-u-', '')));
    await ipc(page, 'connection:kick-client', { clientId, reasonId: 5, reason: '' });
    await page.waitForSelector(row('Talker 2'), { hidden: true });
    await shows(page, '.side-panel h2', 'Mira');
    await page.waitForSelector('.tree-row:focus'); // a moment after the person has left, the next row gets the focus
    const next = await page.$eval('.tree-row:focus .tree-name', ({ textContent }) => textContent);
    xdotool('key', 'Return');
    await page.waitForSelector(`${row(next)}.selected`);
    await shows(page, '.side-panel h2', next);
    await shows(page, '.voice-dock', 'Mira · Chess');
  });

  await t.test('the server is left', async () => {
    await choose('Talvori test server', 'Disconnect');
    // one message is still unread, so the program asks before it disconnects
    await shows(page, '.dialog', 'Disconnect from Talvori test server?');
    await page.click('.dialog .kq-btn-danger');
    await page.waitForSelector('.welcome');
  });
});

test('a tree that is longer than its window', async (t) => {
  const program = await startProgram(t, english);
  const config = join(program.home, 'server.json');
  const rooms = (name, count) => Array.from({ length: count }, (_, i) => ({ name: `${name} ${i + 1}` }));
  const channels = [{ name: 'Lobby' }, { name: 'Harbour', channels: rooms('Berth', 9) }, ...rooms('Room', 40)];
  writeFileSync(config, JSON.stringify({ channels }));
  const server = await startServer(t, '--talkers', '1', config);
  const page = await program.page('main');
  await page.waitForSelector('.app-shell');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await page.waitForSelector(row('Talker 1'));
  const placeOf = (name) => page.$eval(row(name), (element) => element.getBoundingClientRect().top);

  await t.test('the row under the pointer stays in place, and then the top is shown again', async () => {
    const scrolled = () => page.$eval('.channel-tree', ({ scrollTop }) => scrollTop);
    const move = async (channel) => {
      const all = (node) => [node, ...(node.children ?? []).flatMap(all)];
      const nodes = all((await ipc(page, 'connection:get-tree'))[0]);
      const [talker, { id }] = ['Talker 1', channel].map((wanted) => nodes.find(({ name }) => name === wanted));
      await ipc(page, 'connection:move-clients', { clientIds: [talker.meta.clid], channelId: id });
    };
    await sleep(3000); // in the first seconds after a login the tree shows the user's own channel
    await move('Room 40');
    await page.waitForSelector(row('Talker 1'), { hidden: true });
    await click(page, 'Berth 3', 'sleep', 0);
    const place = await placeOf('Berth 3');
    await move('Lobby');
    await until('the tree to scroll', async () => (await scrolled()) > 0);
    xdotool('mousemove_relative', 500, 0, 'sleep', 0.1, 'mousemove_relative', '--', -500, 0); // slips out of the tree
    await sleep(500);
    assert.equal(await placeOf('Berth 3'), place);
    xdotool('mousemove_relative', 500, 0);
    await until('the top', async () => (await scrolled()) === 0);
  });

  await t.test('a channel that the user collapses or expands stays in place', async () => {
    await page.$eval('.channel-tree', (tree) => (tree.scrollTop = 52));
    const place = await placeOf('Harbour');
    for (const isOpen of [false, true]) {
      await page.click(`${row('Harbour')} .tree-toggle`);
      await page.waitForSelector(`${row('Harbour')}[aria-expanded=${isOpen}]`);
      assert.equal(await placeOf('Harbour'), place);
    }
  });
});
