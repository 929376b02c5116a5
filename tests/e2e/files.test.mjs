// Two people exchange files through a server.
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, readdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { hear, ipc, startProgram, until } from './program.mjs';
import { english } from './reading.mjs';
import { startServer } from './server.mjs';

test('files on a server', async (t) => {
  const miras = await startProgram(t, english);
  const anas = await startProgram(t, english);
  const store = join(miras.home, 'store');
  const config = join(miras.home, 'server.json');
  writeFileSync(config, JSON.stringify({ files: { folder: store, diskSpace: 30_000_000 } }));
  const server = await startServer(t, config);
  const [mira, ana] = await Promise.all([miras.page('main'), anas.page('main')]);
  for (const [page, nickname] of [
    [mira, 'Mira'],
    [ana, 'Ana'],
  ]) {
    await page.waitForSelector('.app-shell');
    assert.equal(await ipc(page, 'connection:connect', { address: server.address, nickname }), 'connected');
  }
  const place = { channelId: 1, path: '/songs' };
  const song = join(miras.home, 'ein Lied.ogg');
  const bytes = randomBytes(20_000_000);

  await t.test('one user uploads a song, and the other downloads it', async () => {
    writeFileSync(song, bytes);
    const progress = await hear(mira, 'connection:on-file-transfer-progress');
    assert.equal(
      await ipc(mira, 'connection:create-channel-folder', {
        channelId: 1,
        name: 'songs',
      }),
      null,
    );
    assert.equal(
      await ipc(mira, 'connection:upload-channel-file', {
        ...place,
        sourcePath: song,
      }),
      null,
    );
    const steps = await until('the end', async () => {
      const heard = await progress();
      return heard.at(-1)?.status === 'finished' && heard;
    });
    assert.deepEqual([steps[0].percent, steps.at(-1).percent, steps[0].totalBytes], [0, 100, bytes.length]);

    const [listed] = await ipc(ana, 'connection:list-channel-files', place);
    assert.deepEqual([listed.name, listed.size, listed.type], ['ein Lied.ogg', bytes.length, 'file']);
    const destinationPath = join(anas.home, 'song.ogg');
    const { name } = listed;
    assert.equal(
      await ipc(ana, 'connection:download-channel-file', {
        ...place,
        name,
        destinationPath,
      }),
      null,
    );
    assert.ok(readFileSync(destinationPath).equals(bytes));
  });

  await t.test('the window shows new and deleted files, and can be used by keyboard', async () => {
    const where = { channelId: 1, channelName: 'Lobby' };
    assert.deepEqual(await ipc(ana, 'app:open-channel-files-window', where), { ok: true });
    const page = await anas.page('channel-files');
    const names = () =>
      page.$$eval('.table-body [role=gridcell]:first-child', (cells) => cells.map(({ innerText }) => innerText.trim()).join());
    await until('the folder', async () => (await names()) === 'songs');
    await ipc(mira, 'connection:create-channel-folder', { channelId: 1, name: 'pictures' });
    await page.keyboard.press('F5');
    await until('the new folder', async () => (await names()) === 'pictures,songs');
    await page.locator('.table-body [role=row]').click();
    await ipc(mira, 'connection:delete-channel-file', { channelId: 1, name: 'pictures' });
    await page.keyboard.press('F5');
    await until('only the old one', async () => (await names()) === 'songs');
    await ipc(mira, 'connection:create-channel-folder', { channelId: 1, name: 'more' });
    await ipc(ana, 'connection:upload-channel-file', { channelId: 1, name: 'note', data: [1] });
    await until('what another window has sent', async () => (await names()) === 'more,songs,note');
  });

  await t.test('a file that does not fit on the server is reported as not sent', async () => {
    writeFileSync(song, Buffer.concat([bytes, bytes]));
    const { error } = await ipc(mira, 'connection:upload-channel-file', {
      ...place,
      sourcePath: song,
    });
    assert.match(error, /no space left/);
    const [listed] = await ipc(ana, 'connection:list-channel-files', place);
    assert.equal(listed.size, bytes.length);
  });

  await t.test('a program that ends in the middle of a file leaves nothing of it', async () => {
    mkdirSync(join(store, '1'), { recursive: true });
    writeFileSync(join(store, '1', 'film'), '');
    truncateSync(join(store, '1', 'film'), 8 * 2 ** 30);
    const downloads = join(anas.home, 'downloads');
    mkdirSync(downloads);
    writeFileSync(join(downloads, 'film'), 'an older one');
    const progress = await hear(ana, 'connection:on-file-transfer-progress');
    const request = {
      channelId: 1,
      name: 'film',
      destinationPath: join(downloads, 'film'),
    };
    void ipc(ana, 'connection:download-channel-file', request).catch(() => 'the page is gone');
    await until('the film', async () => (await progress()).some((step) => step.bytesTransferred > 0));
    anas.child.kill('SIGTERM');
    assert.equal(await anas.exit, 0);
    assert.deepEqual(readdirSync(downloads), ['film']);
    assert.equal(readFileSync(join(downloads, 'film'), 'utf8'), 'an older one');
  });
});
