// The desktop's own file dialogs, controlled by the keyboard.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { ipc, shell, startProgram, until } from './program.mjs';

const keyboard = (...orders) => execFileSync('xdotool', orders);

test('file dialogs', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  await main.waitForSelector('.app-shell');
  const file = join(program.home, 'take.wav');

  const focus = async (title) => keyboard('windowactivate', '--sync', (await program.window(title)).id);
  // Opens a dialog and waits until it has the focus. Returns the request's answer as a promise.
  async function show(page, channel, payload) {
    const answer = ipc(page, channel, payload).catch(() => 'the page is gone');
    await focus(payload.title);
    return { answer };
  }
  function choose(path) {
    keyboard('type', path);
    keyboard('key', 'Return');
  }
  // On a busy machine, another window may take the focus while the path is typed. Then it is typed again.
  async function chooseIn(title, path, answer) {
    const isAnswered = answer.then(() => true);
    do {
      await focus(title);
      keyboard('key', 'ctrl+a');
      choose(path);
    } while (!(await Promise.race([isAnswered, sleep(5_000, false)])));
  }

  await t.test('an open dialog delays no other request, and then returns where to save', async () => {
    const { answer } = await show(main, 'app:show-save-dialog', { title: 'Save the take' });
    assert.equal((await ipc(main, 'app:get-version')).name, 'Talvori KQ');
    assert.equal(await ipc(main, 'app:write-binary-file', { path: `${file}.other`, data: [] }), null);
    assert.deepEqual(await ipc(main, 'app:open-settings-window'), { ok: true });
    const settings = await program.page('settings');
    assert.equal(await ipc(settings, 'connection:get-state'), 'disconnected');

    await settings.waitForSelector('.kq-window');
    await until('the new window in front', () => settings.evaluate(() => document.hasFocus()));
    await chooseIn('Save the take', file, answer);
    assert.equal(await answer, file);
    await ipc(main, 'app:write-binary-file', { path: file, data: [104, 105] });
    assert.equal(readFileSync(file, 'utf8'), 'hi');
  });

  await t.test('a dialog proposes a file name in the folder that was chosen last', async () => {
    const { answer } = await show(main, 'app:show-save-dialog', { title: 'Save again', defaultPath: '/no/such/b.wav' });
    keyboard('key', 'Return');
    assert.equal(await answer, join(program.home, 'b.wav'));
  });

  await t.test('a dialog returns what to open', async () => {
    const filters = [{ name: 'Sounds', extensions: ['wav'] }];
    const { answer } = await show(main, 'app:show-open-dialog', { title: 'Open', filters, multiSelections: true });
    await chooseIn('Open', file, answer);
    assert.deepEqual(await answer, [file]);
  });

  await t.test("a page's own field for files has the same dialog", async () => {
    await main.evaluate(() => {
      const field = Object.assign(document.createElement('input'), { type: 'file', accept: 'image/png' });
      field.onchange = () => (document.title = field.files[0].name);
      field.click();
    });
    await focus('Bild hinzufügen');
    writeFileSync(join(program.home, 'face.png'), '');
    choose('face.png'); // a name without a folder works, because the dialog opens in the folder that was used last
    await main.waitForFunction(() => document.title === 'face.png');
  });

  await t.test('a cancelled dialog returns no file', async () => {
    const { answer } = await show(main, 'app:show-open-dialog', { title: 'Never mind' });
    keyboard('key', 'Escape');
    assert.equal(await answer, null);
  });

  await t.test('an open dialog closes with its window, or with the program', async () => {
    await show(await program.page('settings'), 'app:show-open-dialog', { title: 'Of the settings' });
    await shell(main, 'window|destroy', { label: 'settings' });
    await show(main, 'app:show-open-dialog', { title: 'The last one' });
    program.child.kill();
    assert.equal(await program.exit, 0);
  });
});
