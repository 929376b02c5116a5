// The user invites friends with a link, which they copy and paste into another program.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english } from './reading.mjs';

test('the link is in the clipboard when its window has gone', async (t) => {
  const program = await startProgram(t, english);
  const main = await program.page('main');
  const { id } = await program.window('Talvori KQ');
  const field = await main.waitForSelector('.connect-form [name=password]');
  let last;
  for (let i = 0; i < 12; i++) {
    const link = `tkqserver://harbour${i}.example`;
    await ipc(main, 'app:open-dialog-window', { view: 'invite-friend', params: { link } });
    const page = await program.page('dialog-invite-friend');
    await page.waitForSelector('.button-row');
    await program.window('Invite a friend'); // often appears later than its page
    await page.keyboard.press('Enter').catch(() => {}); // the window may close before the key is released
    await until('its end', () => program.windows().length === 1);
    await field.evaluate((input) => input.select());
    execFileSync('xdotool', ['windowactivate', '--sync', id, 'key', 'ctrl+v', 'End', 'exclam']);
    const pasted = await until('the text', () =>
      field.evaluate(({ value }, before) => value !== before && value.endsWith('!') && value, last),
    );
    assert.equal(pasted, `${link}!`);
    last = pasted;
  }
});
