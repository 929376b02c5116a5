// Users record a conversation, import an identity and set a person's volume, with clicks in the windows.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, shell, startProgram, until } from './program.mjs';
import { english, press, shows, write } from './reading.mjs';
import { startServer } from './server.mjs';
import { soundFrom } from './sound.mjs';

test('what people keep', async (t) => {
  const server = await startServer(t, '--talkers', '1');
  const program = await startProgram(t, english);
  const main = await program.page('main');
  await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' });
  await shows(main, '.voice-dock', 'Mira · Lobby');

  await t.test('a recording outlives its page, and is saved where the user says', async () => {
    await write(main, 'Message to Lobby', 'one');
    await press(main, 'Record the conversation');
    await press(main, 'Record'); // answers the question that the program asks before the first recording
    await main.waitForSelector('.icon-btn.recording');
    // The message field must have the focus again. If the record button still had the focus, the space would press it
    // and stop the recording.
    await main.keyboard.type(' moment');
    await main.keyboard.press('Enter');
    await shows(main, '.chat-lines', 'one moment');
    await main.reload();
    await soundFrom('speaker');
    await press(main, 'Stop recording and save');
    const file = join(program.home, 'evening.wav');
    const { id } = await program.window('Save the recording');
    execFileSync('xdotool', ['windowactivate', '--sync', id, 'key', 'ctrl+a', 'type', file]);
    execFileSync('xdotool', ['key', 'Return']);
    await until('the file', () => existsSync(file));
    assert.ok(readFileSync(file).subarray(44).some(Boolean), 'it holds sound');
  });

  await t.test('an identity from another computer is pasted in', async () => {
    const other = await startProgram(t);
    const hers = await other.page('main');
    const { uniqueId } = await ipc(hers, 'identity:get-active');
    const [{ privateKey }] = JSON.parse(readFileSync(join(other.home, 'kq/identities.json'))).identities;
    await ipc(main, 'app:open-profiles-window');
    const page = await program.page('profiles');
    await press(page, 'From a text');
    await page.locator('.dialog [type=password]').fill(privateKey);
    await press(page, 'Save');
    await shows(page, '.kq-window', uniqueId);
  });

  await t.test('the volume of the toolbar is that of the settings', async () => {
    await ipc(main, 'app:open-settings-window', { page: 'playback' });
    const settings = await program.page('settings');
    await (await settings.waitForSelector('[type=range]')).press('Home');
    await shell(main, 'window|set_focus');
    await until('the same volume', () => main.$eval('.master-volume input', ({ value }) => value === '0'));
  });

  await t.test('minimising the window keeps the connection', async () => {
    await press(main, 'Close');
    await main.locator('.dialog ::-p-text(Stay in the background)').click();
    await until('the small window', () => shell(main, 'window|is_minimized'));
    assert.equal(await ipc(main, 'connection:get-state'), 'connected');
  });
});
