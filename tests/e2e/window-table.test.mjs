// Every window opens on its page, once, and the program's end waits for the user while he is on a server.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ipc, startProgram, until } from './program.mjs';
import { startServer } from './server.mjs';

// The answer may not outlive the page.
const close = (page) => page.evaluate(() => void window.kq.shell('plugin:window|close', {})).catch(() => {});

const dialogs = [
  'favorites', 'contacts', 'spatial-3d', 'about', 'changelog', 'problem-report', 'feature-request', 'invite-friend',
  'client-log', 'ban-list', 'admin-tool', 'client-db', 'privilege-keys', 'privilege-key-use', 'query-manage',
  'bot-manage', 'bot-add-song', 'client-connection-info', 'server-connection-info',
];
const windows = {
  settings: ['app:open-settings-window', { page: 'audio' }, 'settings?page=microphone', 1100, 720],
  updater: ['updater:check', null, 'updater', 540, 620],
  profiles: ['app:open-profiles-window', null, 'profiles', 960, 640],
  'profile-create': ['app:open-profile-create-window', null, 'profile-create', 480, 280],
  'server-list': ['app:open-server-list-window', null, 'server-list', 980, 620],
  connect: ['app:open-connect-window', null, 'connect'], // as tall as what it shows
  'server-edit': ['app:open-server-edit-window', { connectionId: 'x' }, 'server-edit?connectionId=x', 680, 460],
  // The size that an open one takes, which it is for the second request.
  'channel-edit': ['app:open-channel-edit-window', { mode: 'create' }, 'channel-edit?mode=create', 820, 560],
  'channel-files': ['app:open-channel-files-window', { channelId: 1 }, 'channel-files?channelId=1', 900, 620],
  'channel-tree': ['app:open-channel-tree-window', null, 'channel-tree', 340, 620],
  'icon-viewer': ['app:open-icon-viewer-window', { select: true }, 'icon-viewer?select=1', 720, 480],
  'permission-editor': ['app:open-permission-editor-window', null, 'permission-editor', 1000, 700],
  'poke-received': ['app:open-poke-received-window', { message: 'Hi' }, 'poke-received'],
};
for (const name of dialogs) windows[`dialog-${name}`] = ['app:open-dialog-window', { view: name }, `dialog/${name}`];

test('every window opens once, with its size and route', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  const labels = () => main.evaluate(() => window.kq.shell('plugin:window|get_all_windows', {}));

  for (const [label, [channel, payload, route, width, height]] of Object.entries(windows)) {
    const answers = await Promise.all([ipc(main, channel, payload), ipc(main, channel, payload)]);
    for (const answer of answers) assert.equal(answer?.error, undefined, `${channel}: ${answer?.error}`);
    const page = await program.page(label);
    assert.equal(await page.evaluate(() => location.hash), `#${route}`);
    assert.equal((await labels()).filter((each) => each === label).length, 1);
    if (width)
      assert.deepEqual(await page.evaluate(() => window.kq.shell('plugin:window|inner_size', {})), { width, height }, label);
    if (label !== 'poke-received') {
      await close(page);
      await until(`${label} to close`, async () => !(await labels()).includes(label));
    }
  }
});

test('the main window directs the videos it has popped out', async (t) => {
  const program = await startProgram(t);
  const main = await program.page('main');
  const labels = () => main.evaluate(() => window.kq.shell('plugin:window|get_all_windows', {}));
  const direct = (action) => ipc(main, 'app:set-channel-video-window-mode', { action });

  assert.equal((await direct('get')).ok, false);
  await main.evaluate(() => void (window.video = window.open('about:blank')));
  await until('the video', async () => (await direct('get')).ok);
  assert.ok((await labels()).includes('channel-video-1'));
  assert.deepEqual(await direct('maximize'), { ok: true, maximized: true, fullscreen: false });
  await until('the large video', async () => (await direct('get')).maximized);
  await main.evaluate(() => window.video.close());
  await until('the end of the video', async () => !(await labels()).includes('channel-video-1'));
});

test('closing asks while a server is connected, and not when nobody could answer', async (t) => {
  const server = await startServer(t);
  const program = await startProgram(t);
  const main = await program.page('main');
  assert.equal(await ipc(main, 'connection:connect', { address: server.address, nickname: 'Mira' }), 'connected');
  await main.evaluate(() => {
    window.questions = 0;
    window.kq.on(({ channel }) => void (window.questions += channel === 'app:on-quit-confirm'));
  });
  const questions = (count) =>
    until(`question ${count}`, () => main.evaluate((wanted) => window.questions === wanted, count));
  await close(main);
  await questions(1);
  await ipc(main, 'app:confirm-quit', { quit: false });
  await close(main);
  await questions(2);
  ipc(main, 'app:confirm-quit', { quit: true }).catch(() => {});
  assert.equal(await program.exit, 0);
});
