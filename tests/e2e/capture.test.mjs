// A page captures the window of another program, as for a screen share.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { test } from 'node:test';
import { hear, ipc, startProgram, until } from './program.mjs';

test('a window reaches the page until it closes', async (t) => {
  const other = spawn('xmessage', ['-title', 'Elsewhere', '-geometry', '640x360', 'Hello']);
  t.after(() => other.kill());
  const program = await startProgram(t);
  const page = await program.page('main');
  const ended = await hear(page, 'media:on-native-capture-ended');

  const source = await until('the window in the list', async () =>
    (await ipc(page, 'media:list-sources')).find(({ label }) => label === 'Elsewhere'),
  );
  assert.match(source.thumbnail, /^data:image\/jpeg;base64,/);
  const { id, address } = await ipc(page, 'media:native-capture-start', { sourceId: source.id });

  // Receives the pictures like the worker of our pages, see src/features/media/README.md.
  await page.evaluate((where) => {
    window.pictures = [];
    const socket = new WebSocket(where);
    socket.binaryType = 'arraybuffer';
    socket.onclose = () => window.pictures.push('closed');
    socket.onmessage = ({ data }) => {
      const head = new DataView(data);
      const [codedWidth, codedHeight] = [head.getUint32(8, true), head.getUint32(12, true)];
      const timestamp = Number(head.getBigInt64(16, true));
      new VideoFrame(new Uint8Array(data, 24), { format: 'I420', codedWidth, codedHeight, timestamp }).close();
      socket.send('picture');
      window.pictures.push([codedWidth, codedHeight]);
    };
  }, address);
  const pictures = () => page.evaluate(() => window.pictures);
  const [[width, height]] = await until('a picture', async () => {
    const list = await pictures();
    return list.length > 0 && list;
  });
  assert.ok(width >= 640 && height >= 360, `${width} x ${height}`);

  other.kill();
  await until('the end', async () => (await ended()).length > 0);
  assert.deepEqual(await ended(), [{ id, reason: 'source-closed' }]);
  await until('the end of the pictures', async () => (await pictures()).at(-1) === 'closed');
});
