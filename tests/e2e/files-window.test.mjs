// Sending files and pictures with the keyboard, the system's dialogs and the clipboard.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { english, press, shows } from './reading.mjs';
import { startServer } from './server.mjs';

const keyboard = (...orders) => execFileSync('xdotool', orders);

test('files and pictures', async (t) => {
  const server = await startServer(t);
  const [miras, anas] = [await startProgram(t, english), await startProgram(t, english)];
  const [mira, ana] = await Promise.all([miras.page('main'), anas.page('main')]);
  for (const [page, nickname] of [[mira, 'Mira'], [ana, 'Ana']]) {
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }

  await t.test('a picture is pasted, sent and seen by the other', async () => {
    await mira.waitForSelector('.chat-input-row textarea:enabled');
    await mira.evaluate(() => {
      const canvas = Object.assign(document.createElement('canvas'), { width: 900, height: 600 });
      const pen = canvas.getContext('2d');
      pen.fillStyle = '#f00';
      pen.fillRect(0, 0, 900, 600);
      const picture = Uint8Array.from(atob(canvas.toDataURL().split(',')[1]), (letter) => letter.charCodeAt(0));
      // Spreadsheets copy cells as text and as a picture. The user wants to paste the text, so the program must not
      // attach the picture.
      for (const cells of ['<table><tr><td>7</td></tr></table>', '']) {
        const clipboardData = new DataTransfer();
        clipboardData.items.add(new File([picture], 'a.png', { type: 'image/png' }));
        if (cells) clipboardData.setData('text/html', cells);
        if (cells) clipboardData.setData('text/plain', '7');
        const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true });
        document.querySelector('.chat-input-row textarea').dispatchEvent(paste);
      }
    });
    await mira.waitForSelector('.attachments img');
    assert.equal((await mira.$$('.attachments li')).length, 1);
    await press(mira, 'Send');
    // either window may have the focus, and after a change of windows Enter presses nothing for a second
    keyboard('windowactivate', '--sync', (await anas.window('Talvori KQ')).id);
    await ana.locator('.chat-picture').click();
    const width = await until('the whole picture', () =>
      ana.evaluate(() => document.querySelector('.picture-view img')?.naturalWidth),
    );
    assert.equal(width, 900);
    keyboard('key', 'ctrl+w'); // does not leave the server
    await ana.keyboard.type('lovely'); // goes nowhere, so she writes it again
    await ana.keyboard.press('Enter'); // presses "Close"
    await ana.waitForSelector('.picture-view', { hidden: true });
    await ana.keyboard.type('lovely');
    await ana.keyboard.press('Enter');
    await shows(ana, '.message.own', 'lovely');
    await mira.waitForSelector('.attachments', { hidden: true });
  });

  await t.test('while a picture is on its way, a sentence is sent at once, and another picture after the first', async () => {
    await mira.evaluate(() => {
      const read = Blob.prototype.arrayBuffer;
      const start = new Promise((resolve) => (window.goOn = resolve));
      Blob.prototype.arrayBuffer = function () {
        return start.then(() => read.call(this));
      };
    });
    const attach = (count) =>
      mira.evaluate(async (wanted) => {
        const picture = Uint8Array.from(atob('R0lGODlhAQABAAAAACw='), (letter) => letter.charCodeAt(0));
        const clipboardData = new DataTransfer();
        clipboardData.items.add(new File([picture], 'a.gif', { type: 'image/gif' }));
        const field = document.querySelector('.chat-input-row textarea');
        field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
        field.focus();
        while (document.querySelectorAll('.attachments li').length < wanted)
          await new Promise((done) => setTimeout(done));
      }, count);
    await attach(1);
    await mira.keyboard.type('the hall');
    await mira.keyboard.press('Enter');
    await mira.waitForSelector('.attachments .busy');
    await mira.keyboard.type('two rooms');
    await mira.keyboard.press('Enter');
    await shows(ana, '.chat-lines', 'two rooms');
    await attach(2);
    await mira.keyboard.type('the kitchen');
    for (let i = 0; i < 2; i++) await mira.keyboard.press('Enter');
    await mira.evaluate(() => window.goOn());
    await shows(ana, '.chat-lines', 'the kitchen');
    assert.equal((await ana.$$('.chat-picture')).length, 3);
    assert.match(await ana.$eval('.chat-lines', (lines) => lines.innerText), /two rooms.*the hall.*the kitchen/s);
  });

  await t.test('a file is chosen, renamed, replaced only after a question, and fetched', async () => {
    await ipc(mira, 'app:open-channel-files-window', { channelId: 'ch-1', channelName: 'Lobby' });
    const files = await miras.page('channel-files');
    const letter = join(miras.home, 'letter.txt');
    writeFileSync(letter, 'Dear Ana');
    const answer = async (title, path) => {
      keyboard('windowactivate', '--sync', (await miras.window(title)).id);
      keyboard('key', 'ctrl+a');
      keyboard('type', path);
      keyboard('key', 'Return');
    };
    await press(files, 'Upload…');
    await answer('Choose files to upload', letter);
    await shows(files, '.table-body', 'letter.txt');
    await shows(files, '.transfers', 'letter.txt');

    await press(files, 'Upload…');
    await answer('Choose files to upload', letter);
    await shows(files, '.dialog', 'already here');
    await press(files, 'Cancel');

    // Servers send sizes and dates in different formats. For this file, the test server sends an unusual size, an
    // invalid date and a valid timestamp. The program must still show the right values.
    const told = Buffer.from('size=+2.5e6 datetime=soon mtime=1500000000').toString('base64');
    await ipc(mira, 'chat:send-message', { channelId: 'server', text: `!file note.txt ${told}` });
    await files.locator('::-p-text(letter.txt)').click();
    await files.keyboard.press('F2');
    await files.waitForSelector('.dialog input');
    await files.keyboard.down('Control');
    await files.keyboard.press('a');
    await files.keyboard.up('Control');
    await files.keyboard.type('note.txt');
    await files.keyboard.press('Enter');
    await shows(files, '.table-body', 'note.txt');
    for (const text of ['2.5 MB', '2017']) await shows(files, '.table-body', text);

    await files.locator('.table-body ::-p-text(note.txt)').click();
    const copy = join(miras.home, 'copy.txt');
    await press(files, 'Download');
    await answer('Download', copy);
    await until('the copy', () => existsSync(copy));
    assert.equal(readFileSync(copy, 'utf8'), 'Dear Ana');
  });

  await t.test('a folder refuses what is dragged over it', async () => {
    const files = await miras.page('channel-files');
    await press(files, 'New folder…');
    await files.waitForSelector('.dialog input');
    await files.keyboard.type('Songs');
    await files.keyboard.press('Enter');
    const folder = await files.waitForSelector('[role=row] .directory');
    const { x, y } = await folder.boundingBox();
    const answer = files.evaluate(
      () => new Promise((done) => addEventListener('dragover', (event) => done([event.defaultPrevented, event.dataTransfer.dropEffect]))),
    );
    const dragged = { items: [], files: [join(miras.home, 'letter.txt')], dragOperationsMask: 1 };
    await files.mouse.dragEnter({ x: x + 5, y: y + 5 }, dragged);
    await files.mouse.dragOver({ x: x + 5, y: y + 5 }, dragged);
    // The page must handle the drop itself. Otherwise the browser would accept the file, and nothing would be sent.
    assert.deepEqual(await answer, [true, 'none']);
  });
});
