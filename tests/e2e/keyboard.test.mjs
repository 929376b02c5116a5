// An evening without a mouse: whatever is in the window can be reached with the keys that its menus name.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { downTo, openMenu, overhearMenus } from './menu.mjs';
import { startProgram, until } from './program.mjs';
import { english, row, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const press = (...keys) => execFileSync('xdotool', ['key', '--delay', '40', ...keys]);
const type = (text) => execFileSync('xdotool', ['type', '--delay', '25', text]);

test('an evening without a mouse', async (t) => {
  const server = await startServer(t, '--talkers', '1', '--echo');
  const program = await startProgram(t, english);
  const page = await program.page('main');
  const focused = (selector) =>
    until(`the focus on ${selector}`, () => page.evaluate((it) => document.activeElement?.matches(it), selector));
  const jumpTo = async (name) => {
    press('ctrl+k');
    await focused('.jump input');
    type(name);
    await shows(page, '.jump [aria-selected=true]', name);
    press('Return');
    await focused('.channel-tree');
    await page.waitForSelector(`${row(name)}.current`);
  };

  await t.test('connect', async () => {
    await focused('.connect-form input');
    type(server.address);
    press('Tab');
    type('Mira');
    press('Return');
    await shows(page, '.voice-dock', 'Mira · Lobby');
  });

  await t.test('find somebody and write to him', async () => {
    await jumpTo('Echo');
    press('Return');
    await focused('textarea');
    type('look: https://example.org');
    press('Return');
    await shows(page, '.chat-lines', 'https://example.org');
  });

  await t.test('from the tree to the message field no link is a stop', async () => {
    await jumpTo('Echo');
    const stops = [];
    await until('the message field', async () => {
      press('Tab');
      stops.push(await page.evaluate(() => document.activeElement.tagName));
      return stops.at(-1) === 'TEXTAREA';
    });
    assert.ok(stops.length <= 4 && !stops.includes('A'), stops.join());
    press('shift+Tab', 'Return');
    await focused('.chat-lines a');
    press('ctrl+a'); // all that was said, and nothing around it
    const selected = await until('a selection', () => page.evaluate(() => getSelection().toString().trim()));
    assert.match(selected, /look: https:\/\/example.org$/);
  });

  await t.test('find a word in the conversation', async () => {
    press('ctrl+f');
    await focused('.chat-find input');
    type('look');
    await shows(page, '.chat-find', '1 of 2');
    press('Escape');
    await focused('textarea');
  });

  await t.test('whisper', async () => {
    await jumpTo('Echo');
    await overhearMenus(page);
    press('shift+F10');
    await until('the menu', () => openMenu(program));
    press(...(await downTo(page, 'Whisper to this person')), 'Return');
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

  await t.test('where the keys type Russian', async () => {
    execFileSync('setxkbmap', ['ru']);
    execFileSync('xdotool', ['keydown', '37', 'key', '45', 'keyup', '37']); // Ctrl, and what is K elsewhere
    await focused('.jump input');
    press('Escape');
    execFileSync('setxkbmap', ['us']);
    await focused(':not(input)');
  });

  await t.test('another window, and away again', async () => {
    press('ctrl+t');
    const other = await program.page('connect');
    await other.waitForSelector('.connect-form input:focus');
    type('elsewhere'); // takes the place of the last address
    await until('the new address', () => other.$eval('.connect-form input', ({ value }) => value === 'elsewhere'));
    press('Escape');
    await until('its end', () => program.windows().length === 1);
    await until('the focus', () => page.evaluate(() => document.hasFocus()));
    press('ctrl+w');
    await page.waitForSelector('.welcome');
  });
});
