// The user spends an evening without a mouse. Menus show a keyboard shortcut for everything in the window.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { downTo, openMenu, overhearMenus } from './menu.mjs';
import { ipc, startProgram, until } from './program.mjs';
import { english, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';

// Presses keys. The pause comes first because the program takes a quick second press of a key for a held key.
const press = (...keys) => execFileSync('xdotool', ['sleep', '0.1', 'key', '--delay', '40', ...keys]);
// Presses keys and waits until the page has handled all of them.
async function pressed(page, ...keys) {
  await page.evaluate(() => {
    if (window.released === undefined)
      addEventListener('keyup', ({ key }) => (window.released += !/Control|Shift/.test(key)), true);
    window.released = 0;
  });
  press(...keys);
  await until('the keys', () => page.evaluate((count) => window.released >= count, keys.length));
}
const type = (text) => execFileSync('xdotool', ['type', '--delay', '25', text]);

const focused = (page, selector) =>
  until(`the focus on ${selector}`, () => page.evaluate((it) => document.activeElement?.matches(it), selector));

async function jump(page, name) {
  press('ctrl+k');
  await focused(page, '.jump input');
  type(name);
  await shows(page, '.jump [aria-selected=true]', name);
  press('Return');
  await focused(page, row(name));
}

test('an evening without a mouse', async (t) => {
  const server = await startServer(t, '--talkers', '1', '--echo');
  const program = await startProgram(t, english);
  const page = await program.page('main');

  await t.test('connect', async () => {
    await focused(page, '.connect-form input');
    type(server.address);
    press('Tab');
    type('Mira');
    press('Return');
    // On a busy machine the form may still be there for a moment when the voice controls already name the channel.
    await shows(page, '.chat-tab.active', 'Lobby');
  });

  await t.test('typing writes a message, wherever the focus is', async () => {
    type('hello');
    press('Return');
    await shows(page, '.message.own', 'hello');
    await page.click(row('Games'));
    await focused(page, row('Games'));
    type('again');
    press('Return');
    await shows(page, '.message.own:last-child', 'again');
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  await t.test('what is typed right after finding a person is not sent to all at once', async () => {
    await jump(page, 'Echo');
    type('the code is 4711');
    press('Return');
    await shows(page, '.chat-area', 'Not sent yet. Send it again, and people in Lobby will read it.');
    press('ctrl+a', 'BackSpace');
  });

  await t.test('find a person and write to them', async () => {
    await jump(page, 'Echo');
    press('Return');
    await focused(page, 'textarea');
    type('look: ');
    // in other programs Ctrl+W deletes a word, so it must not close a conversation while the user is writing in it
    press('ctrl+w');
    type('https://example.org');
    press('Return');
    await shows(page, '.chat-lines', 'https://example.org');
    await shows(page, '.announced[role=log]', 'Echo: look: https://example.org');
    // Types an emoji as an emoji picker does: it assigns the emoji to an unused key for a moment. The desktop may
    // notice the new key too late, so the test tries again.
    await until('the emoji', async () => {
      press('ctrl+a', 'BackSpace');
      type('a👍b');
      await sleep(200);
      return page.$eval('.chat-input-row textarea', ({ value }) => value === 'a👍b');
    });
    press('ctrl+a', 'BackSpace');
  });

  await t.test('the search field shows at once on a touch screen, too', async () => {
    const devTools = await page.createCDPSession();
    const touch = (enabled) => devTools.send('Emulation.setTouchEmulationEnabled', { enabled, maxTouchPoints: 5 });
    await touch(true);
    press('ctrl+k');
    await focused(page, '.jump input');
    await until('the sight of it', () => page.$eval('.jump', (it) => getComputedStyle(it).opacity === '1'));
    press('Escape');
    await touch(false);
  });

  await t.test('move into the results, and back to the search with the next letter', async () => {
    press('ctrl+k');
    await focused(page, '.jump input');
    type('e');
    await page.waitForSelector('.jump [role=option]:nth-child(2)');
    press('Down', 'Down');
    await focused(page, '.jump [role=option]:nth-child(2)');
    type('ch');
    await focused(page, '.jump input');
    await shows(page, '.jump [aria-selected=true]', 'Echo');
    press('Down', 'Return');
    await focused(page, row('Echo'));
  });

  await t.test('Tab stops at no link between the tree and the message field', async () => {
    await jump(page, 'Echo');
    const stops = [];
    await until('the message field', async () => {
      await pressed(page, 'Tab');
      stops.push(await page.evaluate(() => document.activeElement.tagName));
      return stops.at(-1) === 'TEXTAREA';
    });
    assert.ok(stops.length <= 4 && !stops.includes('A'), stops.join());
    press('shift+Tab', 'Return');
    await focused(page, '.chat-lines a');
    press('ctrl+a'); // Ctrl+A selects the whole conversation, and nothing else on the page
    const selected = await until('a selection', () => page.evaluate(() => getSelection().toString().trim()));
    assert.match(selected, /look: https:\/\/example.org$/);
  });

  await t.test('find a word in the conversation', async () => {
    press('ctrl+f');
    await focused(page, '.chat-find input');
    type('look');
    await until('the last letter', () => page.$eval('.chat-find input', ({ value }) => value === 'look'));
    await shows(page, '.chat-find', '1 of 2');
    // A new message does not scroll the conversation while the user is reading older messages.
    const echo = await page.$eval(row('Echo'), ({ id }) => id.replace('row-u-', 'pm-'));
    await ipc(page, 'chat:send-message', { channelId: echo, text: 'look again' });
    await shows(page, '.chat-find', '3 of 4');
    press('Escape');
    await focused(page, 'textarea');
  });

  await t.test('close the conversation, and be told who writes again', async () => {
    press('shift+Tab', 'shift+Tab');
    await focused(page, '.private [role=tab]');
    const channelId = await page.evaluate(() => document.activeElement.id.replace('chat-', ''));
    press('Delete');
    await focused(page, '.active:not(.private) [role=tab]');
    await ipc(page, 'chat:send-message', { channelId, text: 'Still there?' });
    await shows(page, '.announced[role=log]', 'Echo has written to you.');
  });

  await t.test('whisper', async () => {
    await jump(page, 'Echo');
    await overhearMenus(page);
    press('shift+F10');
    await until('the menu', () => openMenu(program));
    // The first entry is already selected when this menu opens, so the test presses "Down" once less.
    const [, ...down] = await downTo(page, 'Whisper to this person');
    press(...down, 'Return');
    await page.waitForSelector('.voice-dock-only');
  });

  await t.test('mute, by way of the menus', async () => {
    for (const key of ['F10', 'Alt_L']) {
      press(key);
      await page.waitForSelector('.menu-popover [role=menu]:focus-within');
      press('Escape');
      await page.waitForSelector('.menu-popover', { hidden: true });
    }
    press('F10');
    await page.waitForSelector('.menu-popover [role=menu]:focus-within');
    press('Right', 'Right');
    await page.waitForSelector('[role=menu][aria-label=Me]:focus-within');
    press('Return');
    await shows(page, '.voice-dock', 'Microphone muted');
  });

  await t.test('a sentence after an accidental Alt goes into the message, not into the menu', async () => {
    press('Alt_L');
    await page.waitForSelector('.menu-popover [role=menu]:focus-within');
    type('do you hear me'); // if the menu took the "d", it could choose "Disconnect"
    await until('the sentence', () =>
      page.$eval('.chat-input-row textarea', ({ value }) => value === 'do you hear me'),
    );
    press('ctrl+a', 'BackSpace');
  });

  await t.test('a push-to-talk key opens no menu', async () => {
    await ipc(page, 'app:patch-view-preferences', { pushToTalkKey: 'f10' });
    await page.focus('.chat-input-row textarea');
    press('F10', 'x'); // F10 is the push-to-talk key here. If it also opened a menu, the menu would take the "x".
    await until('the letter', () => page.$eval('.chat-input-row textarea', ({ value }) => value === 'x'));
    press('BackSpace');
    await ipc(page, 'app:patch-view-preferences', { pushToTalkKey: '' });
  });

  await t.test('shortcuts work with a Russian layout', async () => {
    execFileSync('setxkbmap', ['ru']);
    // Presses Ctrl+K. The keyboard's layout is not English, so the test presses the key that types K on an English
    // one.
    execFileSync('xdotool', ['keydown', '37', 'key', '45', 'keyup', '37']);
    await focused(page, '.jump input');
    press('Escape');
    execFileSync('setxkbmap', ['us']);
    await focused(page, ':not(input)');
  });

  await t.test('kicked, and back with two keys', async () => {
    await page.click(row('Echo')); // selects Echo, whose row disappears when the user is kicked
    const self = await page.$eval('.tree-row.self', ({ id }) => Number(id.slice('row-u-'.length)));
    await ipc(page, 'connection:kick-client', { clientId: self, reasonId: 5, reason: 'Too loud' });
    await shows(page, '.dialog', 'Too loud');
    await until('it to close', () => (press('Escape'), page.evaluate(() => !document.querySelector('.dialog'))));
    press('Tab');
    await focused(page, '.tree-state .kq-btn-primary');
    press('Return');
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  await t.test('open another window and close it, then disconnect', async () => {
    press('F10');
    await page.waitForSelector('.menu-popover [role=menu]:focus-within');
    press('ctrl+t'); // Ctrl+T, which the first menu entry shows as its shortcut
    const other = await program.page('connect');
    await other.waitForSelector('.connect-form input:focus');
    // The main window must notice that it has lost the focus, even though a menu was open.
    await until('the page behind it to know', () => page.evaluate(() => !document.hasFocus()));
    type('elsewhere'); // replaces the last address, which is still selected
    await until('the new address', () => other.$eval('.connect-form input', ({ value }) => value === 'elsewhere'));
    press('Escape');
    await until('its end', () => program.windows().length === 1);
    await until('the focus', () => page.evaluate(() => document.hasFocus()));
    assert.equal(await page.$('.menu-popover'), null);
    press('ctrl+w');
    await shows(page, '.dialog', 'Private messages are not kept. Not read yet: 1.'); // the unread message is from Echo
    await until('the way out', async () => {
      await pressed(page, 'Tab');
      return page.evaluate(() => document.activeElement.innerText === 'Disconnect');
    });
    press('Return');
    await page.waitForSelector('.welcome');
  });
});

test('among a hundred people', async (t) => {
  const server = await startServer(t, '--people', '100', '--still');
  const program = await startProgram(t, english);
  const page = await program.page('main');
  await ipc(page, 'connection:connect', { address: server.address, nickname: 'Zoe' });
  await page.waitForSelector('.tree-row.self');
  const current = () => page.evaluate(() => document.activeElement.id);
  const leave = async (id) => {
    await ipc(page, 'connection:kick-client', { clientId: Number(id.slice('row-u-'.length)), reasonId: 5 });
    await page.waitForSelector(`#${id}`, { hidden: true });
  };

  await t.test('when people leave, the focus only moves if its own row is gone', async () => {
    await page.waitForSelector('.tree-row.self[tabindex="0"]');
    await page.focus('.channel-tree');
    await focused(page, '.tree-row.self');
    await pressed(page, 'Up', 'Up');
    const [above, first] = await page.$$eval('.tree-row', (rows) => {
      const at = rows.indexOf(document.activeElement);
      return [rows[at - 1].id, rows[at].id];
    });
    await leave(first);
    const next = await current();
    await leave(above);
    assert.equal(await current(), next);
  });

  await t.test('with Ctrl, the arrow keys only move, and the space bar selects one by one', async () => {
    const chosen = (...rows) =>
      until(`${rows} to be chosen`, () =>
        page.$$eval('.tree-row.selected', (found, wanted) => found.map(({ id }) => id).join() === wanted, rows.join()),
      );
    await pressed(page, 'Up');
    const first = await current();
    await chosen(first);
    await pressed(page, 'ctrl+Up', 'ctrl+Up');
    const other = await current();
    await chosen(first);
    press('ctrl+space');
    await chosen(other, first);
    while ((await current()).startsWith('row-u-')) await pressed(page, 'ctrl+Up');
    await chosen(other, first);
    press('ctrl+space'); // a channel and a person cannot be selected together, so only the channel stays selected
    await chosen(await current());
  });

  await t.test('typing goes on when the current row of the tree disappears', async () => {
    await pressed(page, 'Down');
    const row = await current();
    assert.match(row, /^row-u-/);
    await page.focus('textarea');
    await leave(row);
    assert.equal(await page.evaluate(() => document.activeElement.tagName), 'TEXTAREA');
    assert.equal(await page.$$eval('.tree-row[tabindex="0"]', ({ length }) => length), 1);
  });

  await t.test('a channel that the user joins stays in sight and keeps the focus', async () => {
    await jump(page, 'Games');
    press('Return');
    await shows(page, '.voice-dock', 'Zoe · Games');
    await until('it in sight', () =>
      page.$eval('.tree-row:focus', (it) => {
        const { top, bottom } = it.getBoundingClientRect();
        const tree = it.closest('.channel-tree').getBoundingClientRect();
        return it.ariaLabel.startsWith('Games') && top >= tree.top && bottom <= tree.bottom;
      }),
    );
  });

  await t.test('after the last control, Tab starts again at the first one', async () => {
    // After the last control, the page loses the focus for a moment, and then it may miss that the key was released.
    const next = () =>
      page.evaluate(() => {
        const { activeElement: now, body } = document;
        if (now === window.stop || now === body || !document.hasFocus()) return null;
        return (window.stop = now).className;
      });
    await next();
    const stops = [];
    do {
      press('Tab');
      stops.push(await until(`the control after ${stops}`, next));
    } while (!stops.at(-1).startsWith('tree-row') && stops.length < 40);
    assert.match(stops.at(-1), /^tree-row/);
  });

  await t.test('after a ban is lifted, the focus stays at its place in the list', async () => {
    for (const name of ['Ana', 'Ben', 'Cem', 'Dora'])
      await ipc(page, 'connection:add-ban', { name, ip: '', uid: '', duration: 3600, reason: '' });
    await ipc(page, 'app:open-dialog-window', { view: 'ban-list' });
    const bans = await program.page('dialog-ban-list');
    await focused(bans, 'input:focus');
    await shows(bans, '.table-body', 'Dora');
    press('Down', 'Down');
    await shows(bans, '.table-body :focus', 'Ben');
    // if a column heading has the focus, "Delete" must not delete the selected ban
    await bans.focus('.table-head button');
    press('Delete', 'Return');
    await bans.waitForSelector('[aria-sort=ascending]');
    assert.equal(await bans.$('.dialog'), null);
    await bans.focus('.table-rows');
    press('Delete');
    await bans.waitForSelector('.dialog .kq-btn-danger');
    await bans.focus('.dialog .kq-btn-danger');
    press('Return');
    await bans.waitForSelector('.table-body [role=row]:nth-child(4)', { hidden: true });
    await shows(bans, '.table-body :focus', 'Cem');
    press('Return');
    await focused(bans, '.button-row .kq-btn');
    press('Escape'); // closes the details of the ban
    await shows(bans, '.table-body :focus', 'Cem');
    press('End', 'Delete');
    await shows(bans, '.dialog', 'Dora');
    await bans.focus('.dialog .kq-btn-danger');
    press('Return');
    // Dora's ban was in the last row and is gone, so the row above gets the focus
    await shows(bans, '.table-body :focus', 'Cem');
    press('Escape');
  });

  await t.test('the list of people who can get permissions is a single tab stop', async () => {
    await ipc(page, 'app:open-permission-editor-window', { tab: 'client' });
    const editor = await program.page('permission-editor');
    await editor.waitForSelector('.side-item');
    await editor.focus('.permission-page input[type=search]');
    press('Tab');
    await focused(editor, '.side-item');
    press('Down', 'Down', 'Return');
    await editor.waitForSelector('li:nth-child(3) > .side-item[aria-current=true]');
    await editor.waitForSelector('.permission');
    press('Tab');
    await focused(editor, ':not(.side-item)');
  });

  await t.test('a lost connection does not put the focus on a button that gives up', async () => {
    await ipc(page, 'app:focus-main-window');
    await until('the focus', () => page.evaluate(() => document.hasFocus()));
    await page.focus('.channel-tree');
    press('Down');
    await server.stop();
    await focused(page, ':not(.tree-row, body)');
    await page.waitForSelector('.tree-state [data-gives-up]:not(:focus)');
  });
});
